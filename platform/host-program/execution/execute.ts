import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  MAX_MESSAGE_LENGTH,
  type ExecutionAssignment,
  type LeaseOutcome,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { redact } from "@corvane/client-sdk/text/redaction.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { executionVerdict, visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { goOnQuestion } from "../../agent-runtime/delegation/assignment.ts";
import { RequestFailure } from "../../agent-runtime/protocol/connection.ts";
import { extensionOf } from "../../agent-runtime/sessions/prompt.ts";
import { createTranslator } from "../../agent-runtime/texts/messages.ts";
import type { Runner } from "../worker/runner.ts";
import { codeOf, type Log } from "../worker/statusFiles.ts";
import { AgentExited, type AgentProcesses } from "./agentProcess.ts";
import { AgentTurn } from "./agentTurn.ts";
import { prepareFolder } from "./folder.ts";
import { Lease } from "./lease.ts";
import { resolveModel } from "./model.ts";
import { deliverOutputs } from "./outputs.ts";
import { noteFolderFinished } from "./retention.ts";
import { truncate } from "./transcript.ts";

const MAX_DETAIL_LENGTH = 2000;
/** Leaves room for the list of delivered files. */
const MAX_RESPONSE_LENGTH = MAX_MESSAGE_LENGTH - 20_000;

export interface WorkerContext {
  readonly runner: Runner;
  readonly agents: AgentProcesses;
  readonly workspacesRoot: string;
  readonly log: Log;
  readonly shutdown: AbortSignal;
  /** Nothing stays in the folder of an execution that has ended. */
  readonly removesFolders?: boolean;
}

type Failure = Extract<LeaseOutcome, { type: "FAILED" }>;

const failed = (code: Failure["code"], detail = ""): Failure => ({
  type: "FAILED",
  code,
  detail: truncate(redact(detail), MAX_DETAIL_LENGTH),
});

function outcomeOf(
  result: ValueRecord,
  { transcript, sessionId = "", evidence }: AgentTurn,
  { locale }: ExecutionAssignment,
): LeaseOutcome {
  const { stopReason } = result;
  const { awaitingUserInput, recoveryDisposition } = extensionOf(result);
  const { questions } = transcript;
  const response = truncate(visibleExecutionReply(transcript.response).trim(), MAX_RESPONSE_LENGTH);
  if (stopReason === "cancelled") return { type: "ABANDONED" };
  if (stopReason === "refusal") return failed("TASK_BLOCKED", response);
  if (awaitingUserInput === true) {
    const prompt = questions.map(({ question }) => question).join("\n");
    return { type: "ASKED", sessionId, kind: "CLARIFICATION", prompt: prompt || response || "?", questions };
  }
  // Out of steps or tokens, or its model is unavailable: the agent has reported that, and can be resumed.
  if (stopReason !== "end_turn" || recoveryDisposition !== undefined) {
    const question = goOnQuestion(response, createTranslator(locale));
    return {
      type: "ASKED",
      sessionId,
      kind: "INTERVENTION",
      prompt: question.question,
      questions: [question],
    };
  }
  const verdict = executionVerdict(transcript.response);
  if (verdict === "BLOCKED") return failed("TASK_BLOCKED", response);
  return verdict === "FAILED"
    ? failed("EXECUTION_AGENT_FAILED", response)
    : { type: "SUCCEEDED", response, sessionId, evidence };
}

async function work(
  context: WorkerContext,
  assignment: ExecutionAssignment,
  lease: Lease,
): Promise<LeaseOutcome> {
  const signal = AbortSignal.any([lease.ended, lease.paused, context.shutdown]);
  const turn = new AgentTurn(assignment, lease, signal);
  let failureCode: Failure["code"] = "EXECUTION_PREPARATION_FAILED";
  try {
    context.agents.prepare();
    const model = await resolveModel(context.runner, assignment, signal);
    if (!model) return failed("EXECUTION_MODEL_UNAVAILABLE");
    await lease.start(model.selection, signal);
    const folder = await prepareFolder(context.workspacesRoot, assignment, lease, signal);

    failureCode = "EXECUTION_AGENT_FAILED";
    const outcome = outcomeOf(await turn.run(context.agents, folder, model.settings), turn, assignment);
    if (outcome.type === "ABANDONED") signal.throwIfAborted();
    if (outcome.type !== "SUCCEEDED" && outcome.type !== "FAILED") return outcome;

    failureCode = "EXECUTION_OUTPUT_DELIVERY_FAILED";
    // Finished work is delivered even if a pause or a shutdown has come meanwhile.
    const ending = { locale: assignment.locale, isRemoved: context.removesFolders };
    const delivering = deliverOutputs(lease, folder, ending, lease.ended);
    if (outcome.type === "FAILED") {
      // Whoever goes on needs what there is already, but first of all why it wasn't finished.
      await delivering.catch(() => undefined);
      return outcome;
    }
    const delivered = await delivering;
    return { ...outcome, response: [outcome.response, ...delivered].filter(Boolean).join("\n\n") };
  } catch (failure) {
    if (signal.aborted) return { type: "SUSPENDED", sessionId: turn.sessionId };
    if (failure instanceof AgentExited) return { type: "ABANDONED" };
    // The agent runtime words its failures for the user; others may name paths of this computer.
    const detail =
      failure instanceof RequestFailure ? (failure.details ?? failureText(failure)) : codeOf(failure);
    return { ...failed(failureCode, detail), isFromSystem: true };
  }
}

/** Runs a claimed execution until it ends, waits for a person, or is taken away. Never fails. */
export async function execute(context: WorkerContext, assignment: ExecutionAssignment): Promise<void> {
  const { attemptId: attempt, fencingToken: generation } = assignment;
  const lease = new Lease(context.runner, assignment);
  let mayResume = false;
  context.log("execution-claimed", { attempt, generation });
  try {
    const outcome = await work(context, assignment, lease);
    await lease.conclude(outcome);
    mayResume = outcome.type === "ASKED" || outcome.type === "SUSPENDED";
    context.log("execution-ended", {
      attempt,
      outcome: outcome.type === "FAILED" ? outcome.code : outcome.type,
    });
  } catch (failure) {
    context.log("execution-withdrawn", { attempt, code: codeOf(failure) });
  } finally {
    lease.release();
    // One that was taken away starts over in a folder of its own, if at all.
    if (!mayResume) await noteFolderFinished(context.workspacesRoot, assignment).catch(() => undefined);
  }
}
