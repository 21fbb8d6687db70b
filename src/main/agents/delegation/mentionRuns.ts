import type { AgentRunStart } from "@corvane/client-sdk/agents/activity.ts";
import { trimmed } from "@corvane/client-sdk/agents/schemas.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId, type AgentRunResult } from "@corvane/client-sdk/workbench/delegates.ts";
import { parseWorkItemHumanRequestDetails } from "@corvane/client-sdk/workItems/executions.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import type { PromptAttachment } from "../../agentRuntime/agentSession.ts";
import {
  hasAgentRunBinding,
  type AgentDelegate,
  type AgentRunProgress,
  type AgentRunResumption,
  type BoundAgentDelegate,
} from "../../agentRuntime/delegates.ts";
import { requireUuid, type AgentsContext } from "../context.ts";
import type { attachmentUploads } from "../runs/attachments.ts";
import type { agentRuns } from "../runs/runs.ts";
import { MentionWait } from "./mentionWait.ts";

export const DELEGATION_POLL_PAUSE_MS = 500;
const POLL_TIMEOUT_MS = 6000;
const CANCEL_TIMEOUT_MS = 2000;
const MAX_HUMAN_RESPONSE_LENGTH = 5000;
/** The agent reads it. */
const DENIAL_REASON = "I don't allow this step. Go on without it, or say what is missing.";

type Runs = Pick<
  ReturnType<typeof agentRuns>,
  "startRun" | "loadTest" | "cancelTest" | "v2AttemptIds" | "legacyUnboundAttemptIds"
> &
  ReturnType<typeof attachmentUploads>;

type RunHandle = Pick<
  AgentRunStart,
  "attemptId" | "provider" | "model" | "runtimeId" | "configurationVersion"
>;
type ProgressListener = (progress: AgentRunProgress) => void | Promise<void>;

const code = (reason: string) => `DESKTOP_AGENT_DELEGATION_${reason}`;

function requireBinding(delegate: AgentDelegate): BoundAgentDelegate {
  if (!hasAgentRunBinding(delegate)) throw new Error(code("RUNTIME_REQUIRED"));
  return delegate;
}

function matchesModel({ model, modelFallback }: BoundAgentDelegate, used: string): boolean {
  if (used === model) return true;
  return modelFallback ? used === modelFallback.model : model.trim() === "" && used !== "";
}

/** Runs a conversation's delegate as an execution, and follows it to its answer or its question. */
export function mentionRuns({ client, target }: Pick<AgentsContext, "client" | "target">, runs: Runs) {
  function matchesBinding(delegate: BoundAgentDelegate, run: RunHandle): boolean {
    const isExpectedRuntime =
      run.runtimeId === undefined
        ? runs.legacyUnboundAttemptIds.has(run.attemptId)
        : run.runtimeId === delegate.runtimeId || runs.v2AttemptIds.has(run.attemptId);
    return (
      isExpectedRuntime &&
      run.configurationVersion === delegate.configurationVersion &&
      run.provider === delegate.provider &&
      matchesModel(delegate, run.model)
    );
  }

  async function waitForMentionExecution(
    workspaceId: string,
    delegate: BoundAgentDelegate,
    run: RunHandle,
    signal: AbortSignal | undefined,
    onProgress: ProgressListener | undefined,
    answeredRequestId?: string,
  ): Promise<AgentRunResult> {
    const { attemptId, provider, model } = run;
    const cancelWith = async (failure: unknown): Promise<never> => {
      await waitForSettlement(runs.cancelTest(workspaceId, attemptId), CANCEL_TIMEOUT_MS);
      throw failure;
    };
    if (!matchesBinding(delegate, run)) return cancelWith(new Error(code("CONFIGURATION_CHANGED")));

    // A stopped turn has only seconds to end, so neither a slow poll nor the pause may hold it.
    const stopped = Promise.withResolvers<undefined>();
    signal?.addEventListener("abort", () => stopped.resolve(undefined), { once: true });
    const wait = new MentionWait(answeredRequestId);
    for (; !signal?.aborted; await sleep(DELEGATION_POLL_PAUSE_MS, signal)) {
      const poll = runs.loadTest(workspaceId, attemptId, wait.cursor);
      const snapshot = await withTimeout(
        Promise.race([poll, stopped.promise]),
        POLL_TIMEOUT_MS,
        code("POLL_TIMEOUT"),
      ).catch((failure: unknown) =>
        failureCode(failure) === code("POLL_TIMEOUT") ? undefined : cancelWith(failure),
      );
      if (!snapshot) continue;
      const { fencingToken, progressSummary } = snapshot;
      const messages = wait.read(snapshot);
      await onProgress?.(present({ attemptId, fencingToken, progressSummary, messages }));
      if (signal?.aborted) break;
      const outcome = wait.outcome(snapshot);
      if (!outcome) continue;
      const runtimeId = run.runtimeId ?? snapshot.runtimeId;
      if (runtimeId === undefined) throw new Error(code("RUNTIME_UNAVAILABLE"));
      return { attemptId, provider, model, runtimeId, ...outcome, ...present({ usage: snapshot.usage }) };
    }
    return cancelWith(new Error(code("CANCELLED")));
  }

  return {
    async executeMention(
      workspaceId: string,
      given: AgentDelegate,
      prompt: string,
      attachments: readonly PromptAttachment[] = [],
      signal?: AbortSignal,
      onProgress?: ProgressListener,
    ): Promise<AgentRunResult> {
      const delegate = requireBinding(given);
      const fileIds = await runs.uploadWorkbenchAttachments(workspaceId, attachments);
      if (signal?.aborted) throw new Error(code("CANCELLED"));
      const run = await runs.startRun(
        workspaceId,
        delegateWorkerId(delegate),
        delegate.configurationVersion,
        prompt,
        fileIds,
        delegate.modelFallback,
        delegate.workerKind,
      );
      return waitForMentionExecution(workspaceId, delegate, run, signal, onProgress);
    },

    async decideMentionApproval(workspaceId: string, approvalId: string, isApproved: boolean): Promise<void> {
      const { tenantId, bearer } = await target(workspaceId, approvalId);
      await (isApproved
        ? client.approveExecutionV1(tenantId, approvalId, bearer)
        : client.denyExecutionV1(tenantId, approvalId, { reason: DENIAL_REASON }, bearer));
    },

    async continueMention(
      workspaceId: string,
      given: AgentDelegate,
      { humanRequestId, response: answer, ...attempt }: AgentRunResumption,
      signal?: AbortSignal,
      onProgress?: ProgressListener,
    ): Promise<AgentRunResult> {
      const delegate = requireBinding(given);
      requireUuid(attempt.attemptId, humanRequestId);
      const response = parse(
        trimmed(MAX_HUMAN_RESPONSE_LENGTH),
        answer,
        "DESKTOP_AGENT_HUMAN_RESPONSE_INVALID",
      );
      const { tenantId, bearer } = await target(workspaceId);
      const { requestId, attemptId, status } = parseWorkItemHumanRequestDetails(
        await client.getExecutionHumanRequestV1(tenantId, humanRequestId, bearer),
      );
      if (requestId !== humanRequestId || attemptId !== attempt.attemptId || status !== "PENDING")
        throw new Error("DESKTOP_AGENT_HUMAN_REQUEST_INVALID");
      await client.resolveExecutionHumanRequestV1(tenantId, humanRequestId, { response }, bearer);
      const run = { ...attempt, configurationVersion: delegate.configurationVersion };
      return waitForMentionExecution(workspaceId, delegate, run, signal, onProgress, humanRequestId);
    },
  };
}
