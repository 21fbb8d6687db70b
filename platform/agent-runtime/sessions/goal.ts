import { randomUUID } from "node:crypto";
import { runtimeEventUpdate, singleLine } from "../protocol/updates.ts";
import type { Turn, TurnEnd } from "./turn.ts";

/** A goal spans turns: each is one cycle of it. */

const MAX_REPORTED_EVENTS = 100;
const MAX_EVIDENCE_LENGTH = 1_000;

interface Check {
  readonly criterion: string;
  readonly status: "passed" | "failed" | "blocked";
  readonly evidence: string;
}

/** Each report repeats the goal's history, so the latest one alone shows its progress. */
function reportPhase(turn: Turn, cycle: number, phase: string): void {
  const { session } = turn;
  const state = { cycle, phase };
  session.record("goal.progress", { state });
  const { goal } = session.conversation;
  if (!goal) return;
  turn.update(
    runtimeEventUpdate({
      eventId: randomUUID(),
      sequence: goal.events.length,
      occurredAt: new Date().toISOString(),
      sessionId: session.id,
      mode: "LOOP",
      loopRunId: goal.id,
      type: "goal.progress",
      payload: {
        state,
        eventHistory: goal.events.slice(-MAX_REPORTED_EVENTS).map((payload) => ({ payload })),
      },
    }),
  );
}

export const isGoalBudgetSpent = ({ session: { conversation, settings } }: Turn): boolean =>
  conversation.goal !== undefined && conversation.goal.tokens >= settings.goalTokenBudget;

export function beginGoalCycle(turn: Turn): void {
  const { session, prompt } = turn;
  const open = session.conversation.goal;
  if (prompt.mode !== "GOAL") {
    if (open) session.record("goal.ended", {});
    return;
  }
  const objective = prompt.goalObjective ?? open?.objective ?? prompt.displayText ?? prompt.text;
  if (objective !== open?.objective) session.record("goal.started", { id: randomUUID(), objective });
  // Only the user's next message can grant a goal more.
  if (isGoalBudgetSpent(turn)) session.record("goal.budget_renewed", {});
  reportPhase(turn, (session.conversation.goal?.cycle ?? 0) + 1, "executing");
}

export function recordGoalEvidence({ session }: Turn, checks: readonly Check[]): void {
  for (const { criterion, status, evidence } of checks) {
    session.record("goal.progress", {
      evidence: {
        cycle: session.conversation.goal?.cycle,
        criterionId: singleLine(criterion),
        status,
        summary: singleLine(evidence, MAX_EVIDENCE_LENGTH),
        observedAt: new Date().toISOString(),
      },
    });
  }
}

/** Every goal turn that ends regularly needs a disposition: without one the client reports success. */
export function withGoalDisposition({ prompt }: Turn, end: TurnEnd): TurnEnd {
  if (prompt.mode !== "GOAL" || end.goalDisposition || end.stopReason === "refusal") return end;
  if (end.awaitingUserInput || end.recoveryDisposition) return { ...end, goalDisposition: "waiting" };
  return { ...end, goalDisposition: end.stopReason === "end_turn" ? "blocked" : "paused" };
}

/** A goal that waits or is paused stays open for the next message. */
export function endGoalCycle(
  turn: Turn,
  phase: NonNullable<TurnEnd["goalDisposition"]> | "cancelled" | "failed",
): void {
  const { goal } = turn.session.conversation;
  if (!goal) return;
  reportPhase(turn, goal.cycle, phase);
  const isOpen = ["waiting", "paused", "usage_limited", "budget_limited"].includes(phase);
  if (!isOpen) turn.session.record("goal.ended", {});
}
