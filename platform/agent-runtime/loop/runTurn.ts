/*
 * Runs one turn from prompt to end. A slash command may settle it without a model; otherwise a
 * goal cycle and an activity begin, and the work is either handed over or done by `Work`. Success,
 * cancellation and failure each end both, and a refused step becomes a normal end with an answer
 * for the user.
 */
import { randomUUID } from "node:crypto";
import { handOver } from "../delegation/handOver.ts";
import { ModelFailure } from "../model/failure.ts";
import { activityUpdate, type Activity } from "../protocol/updates.ts";
import { beginGoalCycle, endGoalCycle, withGoalDisposition } from "../sessions/goal.ts";
import type { RunTurn, Turn, TurnEnd, TurnStopped } from "../sessions/turn.ts";
import { createTranslator } from "../texts/messages.ts";
import { RefusedTurn } from "../tools/permits.ts";
import { runCommand } from "./commands.ts";
import { describeFailure } from "./describeFailure.ts";
import { showAnswer } from "./modelStreamer.ts";
import { Work } from "./work.ts";

/** Works on a prompt with model and tools. */
export const runTurn: RunTurn = (turn) =>
  work(turn).catch((failure: unknown) => {
    // Other failures, such as that of a missing model, pass through unchanged.
    if (!(failure instanceof ModelFailure)) throw failure;
    const isConversation = !turn.session.settings.isBackground && !turn.prompt.isUnwatched;
    throw new Error(describeFailure(failure, turn.locale, isConversation));
  });

async function work(turn: Turn): Promise<TurnEnd> {
  const { session, prompt, signal } = turn;
  const translate = createTranslator(turn.locale);
  // Steering is closed only once a command has run; if that doesn't succeed, the turn goes on to
  // the model.
  if ((await runCommand(turn, translate)) && turn.closeSteering()) {
    // A slash command does not finish an open goal.
    const isGoalOpen = prompt.mode === "GOAL" && session.conversation.goal;
    return { stopReason: "end_turn", goalDisposition: isGoalOpen ? "paused" : undefined };
  }
  const { model } = session.settings;
  if (!model) throw new Error(translate("noModel"));

  beginGoalCycle(turn);
  const id = randomUUID();
  const phase = prompt.mode === "PLAN" ? "planning" : "thinking";
  const report = (state: Omit<Activity, "id" | "phase">) =>
    turn.update(activityUpdate({ id, phase, ...state }));
  report({ status: "in_progress" });
  try {
    const handedOver = await handOver(turn, translate);
    // A handover, too, ends the turn only if steering closes; else `Work` runs after all.
    const isOver = handedOver && turn.closeSteering();
    const end = withGoalDisposition(turn, isOver ? handedOver : await new Work(turn, model, translate).run());
    // Comes before the completed report, so a delivery that throws marks the turn as failed.
    if (session.settings.cloud) await (await import("../cloud/delivery.ts")).attachResults(turn);
    report({ status: "completed" });
    endGoalCycle(turn, end.goalDisposition ?? "failed");
    return end;
  } catch (failure) {
    // The signal decides, not the failure: after an abort, whatever was thrown counts as a stop.
    if (signal.aborted) {
      report({ status: "stopped", endReason: "user_cancelled" });
      endGoalCycle(turn, (signal.reason as TurnStopped).goalDisposition ?? "cancelled");
      throw failure;
    }
    report({ status: "failed", endReason: "error" });
    endGoalCycle(turn, "failed");
    if (!(failure instanceof RefusedTurn)) throw failure;
    showAnswer(turn, translate("refused", { name: failure.step }));
    return { stopReason: "refusal" };
  }
}
