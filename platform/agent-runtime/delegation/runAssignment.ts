import { randomUUID } from "node:crypto";
import * as z from "zod/mini";
import { earlierText, firstWithRoom, missingNote } from "@corvane/client-sdk/text/earlierTexts.ts";
import { isBoundedErrorCode } from "@corvane/client-sdk/validation/values.ts";
import {
  CORVANE_REFRESH_AGENT_DELEGATE_METHOD,
  type AcpAgentDelegate,
} from "@corvane/client-sdk/workbench/delegates.ts";
import {
  singleLine,
  toolCall,
  toolUpdate,
  withActor,
  type ResourceDelta,
  type ToolReport,
} from "../protocol/updates.ts";
import type { Turn, TurnEnd } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { callHost, HostFailure } from "../tools/callHost.ts";
import { actorOf, type Assignment, type Asked, type Outcome, type PendingDelegation } from "./assignment.ts";
import { runFormally } from "./formalRun.ts";
import { runSubagent } from "./subagent.ts";

const MAX_REASON_LENGTH = 800;

export interface Finished {
  readonly assignment: Assignment;
  readonly outcome: Outcome;
}

const refreshedSchema = z.lazy(() => z.looseObject({ id: z.string() }));

/** A report or member is checked again right before it works; only then does it get its connectors and team. */
async function refreshed(
  turn: Turn,
  delegate: AcpAgentDelegate,
  signal: AbortSignal,
): Promise<AcpAgentDelegate> {
  const { id: agentId, name, configurationVersion } = delegate;
  const params = { agentId, name, configurationVersion };
  return {
    ...delegate,
    ...(await callHost({ turn, signal }, CORVANE_REFRESH_AGENT_DELEGATE_METHOD, params, refreshedSchema)),
  };
}

/** An execution cannot be held to planning, and cannot lead a team. */
function isFormal({ prompt }: Turn, { delegate, resumes, isFormal: isRequested }: Assignment): boolean {
  if (resumes) return resumes.attemptId !== undefined;
  if (prompt.mode === "PLAN") return false;
  const { coordinationRuntime, prefersFormalRun = false, directReports = [] } = delegate;
  return isRequested === true || !coordinationRuntime || (prefersFormalRun && directReports.length === 0);
}

function reasonOf(failure: unknown, translate: Translate): string {
  const reason = failure instanceof HostFailure ? failure.reason : (failure as Error).message;
  if (reason.includes("AGENT_BUDGET_EXCEEDED")) return translate("monthlyBudget");
  if (reason.includes("AGENT_RUN_BUDGET_EXCEEDED")) return translate("runCostBudget");
  if (reason.startsWith("EMPLOYEE_REPLY_EVALUATION_UNAVAILABLE")) return translate("replyUnchecked");
  const text = isBoundedErrorCode(reason) ? translate("delegateUnavailable", { code: reason }) : reason;
  return text.slice(0, MAX_REASON_LENGTH);
}

const questionText = ({ questions }: Asked) => questions.map(({ question }) => question).join("\n");

/** Whatever goes wrong with the delegate is its outcome; only the end of the turn is thrown. */
export async function runAssignment(turn: Turn, given: Assignment, translate: Translate): Promise<Outcome> {
  const { session } = turn;
  const { id: agentId, name } = given.delegate;
  const remarks: string[] = [];
  let text = "";
  try {
    const outcome = await work(turn, given, translate, remarks);
    text = outcome.status === "asked" ? questionText(outcome) : outcome.text;
    return { ...outcome, remarks };
  } catch (failure) {
    // Whoever is asked next is to go on from what the user has read.
    if (given.isHandOver)
      session.record("model.answered", {
        text: withRemarks(`[stopped] @${name}`, name, remarks),
        isPassedOn: true,
      });
    throw failure;
  } finally {
    // Whoever works next in the conversation learns of it. A team's leader tells its members what they need.
    if (!session.role) session.record("delegate.answered", { agentId, name, text, remarks });
    else if (text) session.role.remarks.push(`@${name}:\n${text}`);
  }
}

function backgroundOf(turn: Turn, assignment: Assignment): string | undefined {
  const { delegate, isHandOver, resumes, background } = assignment;
  if (isHandOver || resumes) return background;
  // A formal run starts afresh.
  const read = isFormal(turn, assignment) ? [] : turn.session.conversation.withDelegate(delegate.id).messages;
  return [turn.session.root.conversation.told.peoplesMessages(read), background].filter(Boolean).join("\n\n");
}

async function work(
  turn: Turn,
  given: Assignment,
  translate: Translate,
  remarks: string[],
): Promise<Outcome> {
  const { role } = turn.session;
  const budgets = role?.budgets ?? [];
  const signal = AbortSignal.any([turn.signal, ...budgets.map((budget) => budget.signal)]);
  for (const budget of budgets) budget.startClock();
  try {
    const delegate = role ? await refreshed(turn, given.delegate, signal) : given.delegate;
    const background = backgroundOf(turn, { ...given, delegate });
    const assignment = { ...given, delegate, background };
    return await (isFormal(turn, assignment)
      ? runFormally(turn, assignment, translate, signal, remarks)
      : runSubagent(turn, assignment, translate, signal, remarks));
  } catch (failure) {
    turn.signal.throwIfAborted();
    return { status: "failed", text: reasonOf(signal.aborted ? signal.reason : failure, translate) };
  }
}

/** The delegate's line among the conversation's outputs. */
export function listed(
  { id, name }: AcpAgentDelegate,
  status: "running" | "stopped" | Outcome["status"],
): ResourceDelta {
  return {
    subagents: [
      {
        op: "upsert",
        id: `subagent:${id}`,
        name: singleLine(name),
        status: status === "asked" ? "stopped" : status,
      },
    ],
  };
}

/**
 * Runs an assignment that is no call of the model, under an `agent_run` call all the same: the client
 * learns from these who has worked. One that a leader dispatched carries the name of the one who runs.
 */
export async function runReported(
  turn: Turn,
  assignment: Assignment,
  translate: Translate,
): Promise<Finished> {
  const { delegate, task } = assignment;
  const id = randomUUID();
  const report = (update: object) =>
    turn.update(turn.session.role ? withActor(update, actorOf(delegate)) : update);
  const input = { agentId: delegate.id, agentName: delegate.name, task };
  const title = translate("delegate", { name: delegate.name });
  report(
    toolCall(id, {
      title,
      name: "agent_run",
      kind: "think",
      status: "in_progress",
      input,
      resources: listed(delegate, "running"),
    }),
  );
  const outcome = await runAssignment(turn, assignment, translate).catch((failure: unknown) => {
    report(
      toolUpdate(id, {
        status: "failed",
        output: { errorCode: "TOOL_CANCELLED" },
        resources: listed(delegate, "stopped"),
      }),
    );
    throw failure;
  });
  const end: ToolReport =
    outcome.status === "failed"
      ? {
          status: "failed",
          kind: "other",
          output: { errorCode: "TOOL_DELEGATE_FAILED", reason: outcome.text },
        }
      : { status: "completed", attemptId: outcome.status === "completed" ? outcome.attemptId : undefined };
  report(toolUpdate(id, { ...end, resources: listed(delegate, outcome.status) }));
  return { assignment, outcome };
}

function withRemarks(result: string, name: string, remarks: readonly string[] = []): string {
  if (remarks.length === 0) return result;
  const told = remarks.slice(firstWithRoom([...remarks, result]));
  const heading = `What @${name} has written before that:`;
  return [result, heading, ...told, ...missingNote(told.length, remarks.length)].join("\n\n");
}

function describeResult({ assignment, outcome }: Finished): string {
  const { name } = assignment.delegate;
  if (outcome.status === "failed") return `[failed] @${name}: ${outcome.text}`;
  if (outcome.status === "asked") return `[waiting] @${name} asks the user: ${questionText(outcome)}`;
  return `[completed] @${name}\n${earlierText(outcome.text)}`;
}

/** For the model, and in the form that the transcript splits by member. */
export const describeOutcome = (finished: Finished): string =>
  withRemarks(describeResult(finished), finished.assignment.delegate.name, finished.outcome.remarks);

/** Puts the questions to the user, or passes them up to the agent that does. */
export function askUserFor(turn: Turn, asked: Asked, translate: Translate): TurnEnd {
  const { role } = turn.session;
  if (role) role.asked = asked;
  else {
    const call = toolCall(randomUUID(), {
      title: translate("ask"),
      name: "request_user_input",
      kind: "other",
      status: "completed",
      input: { questions: asked.questions },
      awaitsUser: true,
    });
    turn.update(asked.actor ? withActor(call, asked.actor) : call);
  }
  return { stopReason: "end_turn", awaitingUserInput: true };
}

/** Ends the turn with the delegates' questions, if they have any. The next message answers all of them. */
export function pauseForQuestions(
  turn: Turn,
  finished: readonly Finished[],
  translate: Translate,
): TurnEnd | undefined {
  const asking = finished.flatMap(({ assignment, outcome }) =>
    outcome.status === "asked" ? [{ ...assignment, outcome }] : [],
  );
  const [first] = asking;
  if (!first) return undefined;
  const paused = asking.map(({ delegate, task, resumes, outcome }) => ({
    agentId: delegate.id,
    task: resumes?.task ?? task,
    question: questionText(outcome),
    attemptId: outcome.attemptId,
    humanRequestId: outcome.humanRequestId,
  }));
  turn.session.record("delegation.paused", {
    isHandOver: first.isHandOver === true,
    paused,
  } satisfies PendingDelegation);
  if (asking.length === 1) return askUserFor(turn, first.outcome, translate);
  const questions = asking
    .flatMap(({ delegate, outcome }) =>
      outcome.questions.map((each) => ({ ...each, question: `${delegate.name}: ${each.question}` })),
    )
    .map((each, index) => ({ ...each, id: `question-${index + 1}` }));
  return askUserFor(turn, { questions, actor: undefined }, translate);
}
