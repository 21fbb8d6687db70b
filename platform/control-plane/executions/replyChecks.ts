/*
 * Holds back what a digital employee says when its lease ends until it has been evaluated.
 * settleOutcome concludes at once if there are no words to check, settles directly if no model
 * judges the worker, and otherwise parks the outcome in control.unchecked. judgeReplies later
 * picks up what is parked and due, and judge evaluates it outside a transaction and settles it
 * inside one. settle turns the verdict into a conclusion, a failure or one more attempt, with
 * control.revision as the mark that this attempt has been granted.
 */
import type { ReplyEvaluation } from "@corvane/client-sdk/agents/activity.ts";
import { rejectionReasons, revisionRequest } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import type { ReplyEvaluationRequest } from "@corvane/client-sdk/controlPlane/operations/agentRuns.ts";
import { DISCARDED_TEXT, isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type { LeaseOutcome } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { requestOf } from "@corvane/client-sdk/workbench/promptContext.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { executionStatusMessages } from "@corvane/localization/messages/executionStatus.ts";
import { goOnQuestion } from "../../agent-runtime/delegation/assignment.ts";
import { createTranslator } from "../../agent-runtime/texts/messages.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { heldText, holdText } from "./heldText.ts";
import { conclude } from "./leases.ts";
import { appendMessages, textSinceLastStep, toolResults } from "./messages.ts";
import { executionWorkers } from "./services.ts";
import { fullPromptOf } from "./requestTexts.ts";
import { findExecution, save, selectExecutions, taskOf, write, type Execution } from "./store.ts";
import { endLease, fail, requeue } from "./transitions.ts";

/** Nobody reads what a digital employee says before it has passed its checks. */

export const REPLY_HELD = "EXECUTION_REPLY_HELD";

const RETRY_AFTER_MS = 15_000;
/** A model that judges may be busy or out of reach. Later, its work is worth less than an end to the wait. */
const MAX_WAIT_MS = 60 * 60_000;

/** The log holds the beginnings of what was found. Older workers send no more. */
const RESULTS_ARE_CUT = "Where a result ends with “…”, the rest of it is missing here.";

/** What people would read of it. */
function wordsOf(plane: ControlPlane, { record }: Execution, outcome: LeaseOutcome): string | undefined {
  // An empty response still goes to the check, because settleOutcome skips only undefined. An
  // empty detail below becomes undefined and skips it.
  if (outcome.type === "SUCCEEDED") return outcome.response;
  if (outcome.type === "FAILED") return outcome.isFromSystem ? undefined : outcome.detail || undefined;
  if (outcome.type !== "ASKED") return undefined;
  const said = textSinceLastStep(plane, record.id, true) + heldText(plane, record.id);
  const options = outcome.questions.flatMap((question) => question.options.map(({ label }) => label));
  return [said, outcome.prompt, ...options].filter(Boolean).join("\n");
}

function evaluate(plane: ControlPlane, { record }: Execution, outcome: LeaseOutcome, answer: string) {
  const prompt = fullPromptOf(taskOf(plane, record.id));
  // The default is built only if a successful outcome brings no evidence of its own, and for the
  // other outcomes: first the notice, then the tool results, then the prompt.
  const { evidence = [RESULTS_ARE_CUT, ...toolResults(plane, record.id), prompt].join("\n\n") } =
    outcome.type === "SUCCEEDED" ? outcome : {};
  const request: ReplyEvaluationRequest = {
    query: requestOf(prompt),
    answer,
    evidence,
    purpose: outcome.type === "SUCCEEDED" ? "FINAL_REPLY" : "MESSAGE_DELIVERY",
  };
  return plane.service(executionWorkers).evaluate(record, request);
}

/** With an evaluation that is missing, nobody could judge it. */
function settle(
  plane: ControlPlane,
  execution: Execution,
  outcome: LeaseOutcome,
  evaluation: ReplyEvaluation | undefined,
): void {
  const { record, control } = execution;
  // Cleared before anything else, since judge takes a missing value to mean that the outcome is
  // settled already.
  control.unchecked = undefined;
  // Read before the next line empties it, because a question that passes still needs this text in
  // its log.
  const held = heldText(plane, record.id);
  holdText(plane, record.id, "");
  if (evaluation?.passed) {
    control.revision = undefined;
    if (outcome.type === "ASKED" && held !== "")
      appendMessages(plane, execution, [{ kind: "TEXT", content: held }]);
    return conclude(plane, execution, outcome);
  }
  appendMessages(plane, execution, [{ kind: "PROGRESS", tool: DISCARDED_TEXT, content: "" }]);
  // Its words only say why it has stopped, which it has in any case.
  if (outcome.type === "FAILED") return conclude(plane, execution, { ...outcome, detail: undefined });
  // People still have to decide here, so they get a neutral question in their language in place of
  // the agent's prompt and options.
  if (outcome.type === "ASKED" && outcome.kind === "INTERVENTION") {
    const question = goOnQuestion("", createTranslator(control.locale));
    return conclude(plane, execution, { ...outcome, prompt: question.question, questions: [question] });
  }
  if (!evaluation) return fail(plane, execution, "EXECUTION_REPLY_UNCHECKED");
  const reasons = rejectionReasons({ ...evaluation, failedReasons: evaluation.reasons });
  const sessionId = "sessionId" in outcome ? outcome.sessionId : undefined;
  // Older host programs name no session, so their agents begin anew.
  if (control.revision !== undefined || (sessionId === undefined && control.hasEffects))
    return fail(plane, execution, "EXECUTION_REPLY_REJECTED", { detail: reasons });
  // The first rejection sets this and queues the execution again. A second one finds it set and
  // fails with EXECUTION_REPLY_REJECTED. A reply that passes clears it.
  control.revision = revisionRequest(reasons);
  record.progressSummary = undefined;
  control.resume = {
    sessionId: sessionId ?? "",
    knowsUntil: record.knowsUntil,
    response: control.revision,
    userText: "",
  };
  requeue(plane, execution);
}

/** Ends the lease with its outcome, which waits while a model judges what a digital employee says. */
export function settleOutcome(plane: ControlPlane, execution: Execution, outcome: LeaseOutcome): void {
  const { record, control } = execution;
  const words = record.workerKind === "DIGITAL_EMPLOYEE" ? wordsOf(plane, execution, outcome) : undefined;
  if (words === undefined) return conclude(plane, execution, outcome);
  if (!plane.service(executionWorkers).isJudged(record))
    return settle(plane, execution, outcome, evaluate(plane, execution, outcome, words) as ReplyEvaluation);
  endLease(plane, execution);
  // Retries leave since as it is, so MAX_WAIT_MS counts from the first attempt to judge and not
  // from the latest.
  control.unchecked = { outcome, words, since: plane.now() };
  control.deadline = plane.now();
  const content = formatMessage(executionStatusMessages["executionStatus.checksReply"], control.locale);
  appendMessages(plane, execution, [{ kind: "PROGRESS", content }]);
  record.progressSummary = content;
  save(plane, execution, REPLY_HELD, { progressSummary: content });
}

/**
 * Lives in memory and keeps a second call of judgeReplies from judging an execution again while
 * its model is still at work. After a restart it is empty, and the query finds the waiting
 * executions again.
 */
const underWay = new Set<string>();

async function judge(plane: ControlPlane, execution: Execution, signal: AbortSignal): Promise<void> {
  const { id } = execution.record;
  const { unchecked } = execution.control;
  if (!unchecked) return;
  const { outcome, words, since } = unchecked;
  let evaluation: ReplyEvaluation | undefined;
  let isBusy = false;
  try {
    evaluation = await evaluate(plane, execution, outcome, words);
  } catch (failure) {
    // A 503 or a failure that is no ApiError, such as a broken connection, counts as busy and may
    // be retried. Another ApiError, such as a 400, settles without an evaluation.
    isBusy = !(failure instanceof ApiError) || failure.status === 503;
    if (!(failure instanceof ApiError))
      console.error("[control-plane] A reply could not be judged.", failure);
  }
  // Nothing is written on a shutdown, so control.unchecked stays and the reply is judged later.
  if (signal.aborted) return;
  plane.transaction(() => {
    // Loaded again, because the execution may have ended or been settled while the model was
    // judging.
    const current = findExecution(plane, id);
    if (!current?.control.unchecked || isTerminalExecutionState(current.record.state)) return;
    // settle can end a failure or an intervention without showing its words, so waiting gains
    // nothing there. A final reply or a clarification would fail without an evaluation, so it may
    // wait.
    const mayWait =
      outcome.type === "SUCCEEDED" || (outcome.type === "ASKED" && outcome.kind === "CLARIFICATION");
    // If the model is busy 59 minutes and 50 seconds after since, the next try is due at 60:05. If
    // it is still busy then, the reply settles without an evaluation and fails as unchecked.
    if (!isBusy || !mayWait || plane.now() - since >= MAX_WAIT_MS)
      return settle(plane, current, outcome, evaluation);
    current.control.deadline = plane.now() + RETRY_AFTER_MS;
    write(plane, current);
  });
}

/** Has models judge what waits for that, also since before a restart. */
export function judgeReplies(plane: ControlPlane, signal: AbortSignal): void {
  const isDue = fragment`due_at <= ${plane.now()} AND control ->> 'unchecked' IS NOT NULL`;
  for (const execution of selectExecutions(plane, isDue)) {
    const { id } = execution.record;
    if (underWay.has(id)) continue;
    underWay.add(id);
    // Not awaited, so that a slow model holds up no other execution. The id is released after a
    // failure too, or the execution would be passed over until a restart.
    judge(plane, execution, signal)
      .catch((failure: unknown) => console.error("[control-plane] A reply could not be settled.", failure))
      .finally(() => underWay.delete(id));
  }
}
