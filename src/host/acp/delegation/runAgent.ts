/*
 * Serves the agent's requests to pass work to one of the turn's delegates, and returns the
 * delegate's result. A request is first checked against the delegate's binding, then takes one of
 * three ways: a new execution, the continuation of a paused run, or rejoining an attempt that has
 * no matching continuation in this session. All three go through projectRun, which mirrors
 * progress into the session's update queue and races the run against cancellation. The session's
 * agentRunContinuations carries paused runs from one request to the next, keyed by attempt id.
 */
import { withoutPaths } from "@corvane/client-sdk/text/namedPaths.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { once } from "node:events";
import { MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { hasExactKeys, isCount, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  delegateActor,
  CORVANE_RUN_AGENT_METHOD,
  type AgentRunResult,
  type DelegateModel,
} from "@corvane/client-sdk/workbench/delegates.ts";
import {
  hasAgentRunBinding,
  type AgentDelegate,
  type AgentRunProgress,
  type BoundAgentDelegate,
} from "../../../main/agentRuntime/delegates.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import {
  readAgentRunModel,
  readOptionalProtocolIdentifier,
  readProtocolIdentifier,
  readProtocolString,
  refuse,
  requireRecord,
} from "../readers.ts";
import { failsWith } from "../reverseRequests/failures.ts";
import type { ReverseRequest, ToolCall } from "../reverseRequests/request.ts";
import { readersOf } from "../reverseRequests/usersOwn.ts";
import type { AcpSession } from "../state.ts";
import { RunApprovals } from "./approvals.ts";
import {
  boundedAgentRunContinuationPrompt,
  sameAgentRunBinding,
  sameAgentRunContinuationBinding,
  type AgentRunBinding,
} from "./continuations.ts";
import type { MirrorHost } from "./mirroring.ts";
import { ProjectedAgentRun } from "./projection.ts";

/**
 * The new request is counted too, so 20 runs may be active at once and the 21st is refused.
 */
const MAX_CONCURRENT_AGENT_RUNS = 20;
/** Less than a stopped turn may take before the shared runtime is ended, with everybody else's sessions. */
const CANCEL_WAIT_MS = 2200;
const BACKLOG_PAUSE_MS = 5;

const INVALID = "WORKBENCH_ACP_AGENT_RUN_INVALID";
const RESUME_INVALID = "WORKBENCH_AGENT_RUNTIME_RESUME_INVALID";
export const BINDING_MISMATCH = "WORKBENCH_AGENT_RUNTIME_BINDING_MISMATCH";

const readProvider = (value: unknown) => readProtocolString(value, 80, INVALID).trim();

function readFallback(value: unknown): DelegateModel {
  const pair = requireRecord(value, INVALID);
  if (!hasExactKeys(pair, ["provider", "model"])) refuse(INVALID);
  return {
    provider: readProvider(pair["provider"]),
    model: readProtocolString(pair["model"], 128, INVALID).trim(),
  };
}

/**
 * An omitted model counts as the delegate's own, while one that is sent, even an empty one, is
 * kept for the comparison. A version that is not a count becomes undefined instead of being
 * refused here.
 */
function readEchoedBinding(params: ValueRecord, delegate: BoundAgentDelegate): AgentRunBinding {
  const { provider, model, runtimeId, modelFallback, configurationVersion } = params;
  return {
    provider: readProvider(provider),
    model: model === undefined ? delegate.model : readAgentRunModel(model),
    runtimeId: readOptionalProtocolIdentifier(runtimeId, 128, INVALID),
    modelFallback: modelFallback === undefined ? undefined : readFallback(modelFallback),
    configurationVersion: isCount(configurationVersion) ? configurationVersion : undefined,
  };
}

/** The request itself is among the active ones. */
function isBusy({ activeRequests }: AcpSession): boolean {
  // The last run key is taken as this request's own, so finding it earlier means that the same id
  // is already running: with number:1, number:2, number:1 the first match is at 0, below the last
  // index 2.
  const keys = [...activeRequests].flatMap(({ kind, key }) => (kind === "run" ? [key] : []));
  return keys.length > MAX_CONCURRENT_AGENT_RUNS || keys.indexOf(keys.at(-1) ?? "") < keys.length - 1;
}

/**
 * Never resolves: it can only end a race by throwing, 2.2 seconds after the abort, so a run that
 * heeds the signal can still deliver first. An already aborted signal sends no second event, hence
 * the check before waiting.
 */
async function giveUpAfterCancel(signal: AbortSignal): Promise<never> {
  if (!signal.aborted) await once(signal, "abort");
  await sleep(CANCEL_WAIT_MS);
  return refuse("DESKTOP_AGENT_DELEGATION_CANCELLED");
}

/** Shows the run in the conversation while it works, and its output as the delegate's answer. */
async function projectRun(
  { session, turn, signal }: ToolCall,
  host: MirrorHost,
  delegate: AgentDelegate,
  run: (onProgress: (progress: AgentRunProgress) => Promise<void>) => Promise<AgentRunResult>,
): Promise<AgentRunResult> {
  const actor = delegateActor(delegate);
  using approvals = new RunApprovals(session, actor, signal);
  let projected: ProjectedAgentRun | undefined;
  // One projection at a time: when progress arrives under another attempt id, the former
  // projection is discarded and a new one takes its place.
  function projectionOf(attemptId: string): ProjectedAgentRun {
    if (projected?.attemptId === attemptId) return projected;
    projected?.discard();
    return (projected = new ProjectedAgentRun(host, attemptId, actor, (event) =>
      session.updates.push(event),
    ));
  }
  // The wait begins at 500 queued events, a quarter of the queue's capacity, well before anything
  // is dropped. Once the signal aborts, the rest of the batch is left out. Each message is
  // projected before approvals receive it, as they are handed the same projection.
  async function projectAgentRunProgress({
    attemptId,
    messages,
    fencingToken,
  }: AgentRunProgress): Promise<void> {
    approvals.withdrawResolved(messages);
    for (const message of messages) {
      // A full queue would drop the events of others.
      while (session.updates.isBacklogged && !signal.aborted) await sleep(BACKLOG_PAUSE_MS);
      if (signal.aborted) return;
      const projection = projectionOf(attemptId);
      await projection.project(message, fencingToken);
      approvals.receive(message, projection);
    }
  }
  try {
    // Losing the race ends only the waiting, not the run itself, which has to heed the signal on
    // its own.
    const result = await Promise.race([run(projectAgentRunProgress), giveUpAfterCancel(signal)]);
    // A question is a pause, not an answer.
    const output = result.awaitingUserInput ? "" : result.output;
    const projection = projectionOf(result.attemptId);
    const answer = projection.finalize(output);
    if (answer !== undefined) turn.finalAnswerEchoes.expect(actor, answer);
    const files = projection.filesOf(output);
    return files.length > 0 ? { ...result, files } : result;
  } catch (failure) {
    projected?.discard();
    throw failure;
  }
}

async function serve(call: ToolCall): Promise<AgentRunResult> {
  const { session, turn, params, signal } = call;
  const host = session.agentExecutionHost;
  const { executeMention, continueMention, rejoinMention } = host?.executor ?? {};
  if (!host || !executeMention) return refuse("WORKBENCH_AGENT_RUNTIME_BRIDGE_UNAVAILABLE");
  if (isBusy(session)) refuse("WORKBENCH_AGENT_RUNTIME_BRIDGE_BUSY");
  const agentId = readProtocolIdentifier(params["agentId"], 128, INVALID);
  const delegate = turn.promptDelegates.find(({ id }) => id === agentId);
  if (!delegate || !hasAgentRunBinding(delegate)) return refuse(BINDING_MISMATCH);
  // What the agent echoes must match the delegate that the turn holds; the run then uses the
  // turn's delegate, not the echoed values.
  if (!sameAgentRunBinding(readEchoedBinding(params, delegate), delegate)) refuse(BINDING_MISMATCH);
  const message =
    trimText(readProtocolString(params["prompt"], MAX_AGENT_PROMPT_LENGTH, INVALID)) || refuse(INVALID);

  const readers = readersOf(call);
  // On phones, others may have written it: there, a folder that it names takes a question.
  const userText = readers === "phone" ? withoutPaths(turn.context.userText) : turn.context.userText;
  /** The conversation's latest, those of a paused run among them. */
  const attachments = turn.promptAttachments;
  const continuations = session.agentRunContinuations;
  const resumeAttemptId = readOptionalProtocolIdentifier(params["resumeAttemptId"], 128, INVALID);
  const paused = resumeAttemptId === undefined ? undefined : continuations.get(resumeAttemptId);
  // A stored continuation whose binding doesn't fit the delegate is treated like none at all: the
  // attempt can only be rejoined, which takes the human request's id.
  if (resumeAttemptId !== undefined && !(paused && sameAgentRunContinuationBinding(paused, delegate))) {
    // Continuations end with the session, as on a restart, but the attempt goes on waiting.
    const humanRequestId = readOptionalProtocolIdentifier(params["humanRequestId"], 128, INVALID);
    if (humanRequestId === undefined || !rejoinMention) return refuse(RESUME_INVALID);
    const reply = {
      attemptId: resumeAttemptId,
      humanRequestId,
      response: message,
      userText,
      attachments,
    };
    const result = await projectRun(call, host, delegate, (onProgress) =>
      rejoinMention(host.workspaceId, delegate, reply, signal, onProgress),
    );
    // Reached only when rejoining succeeds; after a failure, a stored entry stays for another try.
    continuations.delete(resumeAttemptId);
    return result;
  }
  // Stored with the result if the run pauses, so the next continuation builds on this text. A run
  // with an open human request is sent only the message itself.
  const prompt = paused ? boundedAgentRunContinuationPrompt(paused, message) : message;

  const result = await projectRun(call, host, delegate, async (onProgress) => {
    // A run that ended blocked has no request to answer.
    if (paused?.result.humanRequestId === undefined) {
      // Asked for only by a fresh execution, with the count of events accepted so far. If this
      // gives null or undefined, the turn's attachments go along instead.
      const files = await turn.context.conversationFiles?.(attachments, session.updates.checkpoint);
      return executeMention(
        host.workspaceId,
        delegate,
        {
          prompt,
          userText,
          isReadByOthers: readers !== "user",
          approvalPolicy: session.approvalPolicy,
          attachments: files ?? attachments,
          source: turn.context.companionMemorySource,
        },
        signal,
        onProgress,
      );
    }
    if (!continueMention) return refuse("WORKBENCH_AGENT_RUNTIME_RESUME_UNAVAILABLE");
    const { attemptId, humanRequestId, provider, model, runtimeId } = paused.result;
    const resumption = {
      attemptId,
      humanRequestId,
      provider,
      model,
      runtimeId,
      response: message,
      userText,
      attachments,
    };
    // Just one failure code leads to rejoining, with the same reply and progress callback; others
    // are passed on, as is this one when the host cannot rejoin.
    return continueMention(host.workspaceId, delegate, resumption, signal, onProgress).catch(
      (failure: unknown) => {
        if (!rejoinMention || failureCode(failure) !== "DESKTOP_AGENT_HUMAN_REQUEST_INVALID") throw failure;
        return rejoinMention(host.workspaceId, delegate, resumption, signal, onProgress);
      },
    );
  });
  // The old entry goes before a new one is set: a resumed run may pause again under the same
  // attempt id, and deleting afterwards would remove the fresh continuation.
  if (resumeAttemptId !== undefined) continuations.delete(resumeAttemptId);
  if (result.awaitingUserInput) continuations.set(result.attemptId, { delegate, prompt, result });
  return result;
}

/** Runs one of the turn's delegates as an execution, or goes on with one that asked the user something. */
export const receiveAgentRunRequest: ReverseRequest = {
  method: CORVANE_RUN_AGENT_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  kind: "run",
  holdsTurn: true,
  unanswered: "WORKBENCH_AGENT_RUN_FAILED",
  refusals: { invalid: INVALID, foreign: "WORKBENCH_ACP_SESSION_MISMATCH" },
  serve,
  failure: failsWith("绑定运行时执行失败"),
};
