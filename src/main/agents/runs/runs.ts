import type { AgentRunStart } from "@corvane/client-sdk/agents/activity.ts";
import { MAX_AGENT_ATTACHMENTS, MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import type { AgentWorkSettings } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import type { AgentTestSnapshot } from "@corvane/client-sdk/agents/pageData.ts";
import { parseAgent, type Agent, type WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { AvailableModelProviderRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { isTerminalExecutionState, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { loadAgentExecutionSnapshotWithClient } from "@corvane/client-sdk/executions/snapshot.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { trimmed } from "@corvane/client-sdk/validation/schemas.ts";
import { isCount, isSameId, present } from "@corvane/client-sdk/validation/values.ts";
import { requireUuid, requireVersion, type AgentServiceScope, type AgentsContext } from "../context.ts";
import { enqueueInvocation, requireRuntimeIdentity } from "./enqueue.ts";
import { chooseInvocationModel } from "./invocationModel.ts";

const MAX_TRACKED_ATTEMPTS = 1024;
const CANCEL_REASON = "用户取消智能体测试";

interface StartRequest {
  readonly purpose: "TEST" | "RUN";
  readonly workerId: string;
  /** A test takes either kind. */
  readonly kind?: WorkerKind;
  readonly expectedVersion: number;
  readonly prompt: string;
  /** What the user has typed of it. */
  readonly userText: string;
  /** Only this desktop knows where the answer goes. */
  readonly isReadByOthers: boolean;
  /** The workbench conversation that it belongs to, if any, and is deleted with. */
  readonly conversationId: string | undefined;
  /** Of the conversation that it belongs to, if any. */
  readonly approvalPolicy: AgentWorkSettings["approvalPolicy"] | undefined;
  readonly attachmentIds?: readonly string[];
  readonly modelFallback?: ModelSelection | undefined;
}

export function agentRuns(context: AgentsContext) {
  const { client, target, requireReaders } = context;
  /** Started on this desktop directly. Like the next set it grants nothing. */
  const v2AttemptIds = new Set<string>();
  /** Started by the control plane before it had chosen a runtime. */
  const legacyUnboundAttemptIds = new Set<string>();

  function forget(attemptId: string): void {
    v2AttemptIds.delete(attemptId);
    legacyUnboundAttemptIds.delete(attemptId);
  }

  function trackV2Attempt(attemptId: string): void {
    const [oldest] = v2AttemptIds;
    if (oldest !== undefined && v2AttemptIds.size >= MAX_TRACKED_ATTEMPTS) v2AttemptIds.delete(oldest);
    v2AttemptIds.add(attemptId);
  }

  async function requesterRuntimePolicySelected(workspaceId: string): Promise<boolean> {
    const { mode } = await requireRuntimeIdentity(context).executionLocationRollout(workspaceId);
    return mode === "REQUESTER_RUNTIME_CV_AGENT_ONLY";
  }

  /** A caller that resolves many workers passes the catalogue, so that it is read once. */
  const resolveAgentInvocationModel = async (
    { tenantId, workspaceId, bearer }: AgentServiceScope,
    worker: Agent,
    fallback?: ModelSelection,
    catalogue?: readonly AvailableModelProviderRecord[],
  ) =>
    chooseInvocationModel(
      catalogue ?? (await client.listAvailableModelsV1(tenantId, workspaceId, bearer)),
      worker,
      fallback,
    );

  async function startV2AgentExecution(
    scope: AgentServiceScope,
    request: StartRequest,
  ): Promise<AgentRunStart> {
    const { purpose, workerId, kind, expectedVersion, prompt, attachmentIds = [] } = request;
    const { userText, isReadByOthers, conversationId, approvalPolicy } = request;
    if (purpose === "TEST" && attachmentIds.length > 0)
      throw new Error("DESKTOP_AGENT_TEST_ATTACHMENT_INVALID");
    const read = kind
      ? { AGENT: client.getAgentV1, DIGITAL_EMPLOYEE: client.getDigitalEmployeeV1 }[kind]
      : client.getWorkerV1;
    const worker = parseAgent(await read(scope.tenantId, scope.workspaceId, workerId, scope.bearer));
    if (worker.provider !== "CV_AGENT") throw new Error("WORKER_REQUESTER_RUNTIME_POLICY_VIOLATION");
    if (worker.version !== expectedVersion) throw new Error(`AGENT_${purpose}_VERSION_CHANGED`);
    const { provider, model } = await resolveAgentInvocationModel(scope, worker, request.modelFallback);
    const { id, state, runtimeId, createdAt } = await enqueueInvocation(context, scope, workerId, {
      prompt,
      userText,
      isReadByOthers,
      conversationId,
      approvalPolicy,
      expectedWorkerVersion: expectedVersion,
      attachmentIds,
      agentTestRun: purpose === "TEST",
      modelSelection: { provider, model },
    });
    trackV2Attempt(id);
    return present({
      attemptId: id,
      state,
      provider: "CV_AGENT",
      model,
      thinkingLevel: worker.thinkingLevel,
      configurationVersion: worker.version,
      runtimeId,
      skillCount: worker.skillIds.length,
      mcpCount: worker.toolServerReferences.length,
      createdAt,
    });
  }

  async function start(workspaceId: string, request: StartRequest): Promise<AgentRunStart> {
    const { purpose, workerId, kind, expectedVersion, userText, isReadByOthers } = request;
    const { conversationId, approvalPolicy, attachmentIds = [] } = request;
    const scope = await target(workspaceId, workerId);
    requireVersion(expectedVersion);
    const prompt = parse(
      trimmed(MAX_AGENT_PROMPT_LENGTH),
      request.prompt,
      `DESKTOP_AGENT_${purpose}_PROMPT_INVALID`,
    );
    if (attachmentIds.length > MAX_AGENT_ATTACHMENTS || new Set(attachmentIds).size < attachmentIds.length) {
      throw new Error(`DESKTOP_AGENT_${purpose}_ATTACHMENT_INVALID`);
    }
    requireUuid(...attachmentIds);
    if (isReadByOthers) await requireReaders(scope, workerId);
    if (await requesterRuntimePolicySelected(workspaceId))
      return startV2AgentExecution(scope, { ...request, prompt });
    const body = {
      prompt,
      userText,
      isReadByOthers,
      ...(conversationId !== undefined && { conversationId }),
      ...(approvalPolicy && { approvalPolicy }),
      expectedVersion,
      ...(attachmentIds.length > 0 && { attachmentIds }),
    };
    if (purpose === "TEST") return client.startAgentTestV1(...scope.path, body, scope.bearer);
    const startRun = kind === "AGENT" ? client.startAgentRunV1 : client.startDigitalEmployeeRunV1;
    const run = await startRun(...scope.path, body, scope.bearer);
    if (typeof run.runtimeId !== "string") legacyUnboundAttemptIds.add(run.attemptId);
    return run;
  }

  return {
    v2AttemptIds: v2AttemptIds as ReadonlySet<string>,
    legacyUnboundAttemptIds: legacyUnboundAttemptIds as ReadonlySet<string>,
    resolveAgentInvocationModel,

    startTest: (
      workspaceId: string,
      workerId: string,
      expectedVersion: number,
      prompt: string,
      userText: string,
      attachmentIds: readonly string[] = [],
    ) =>
      start(workspaceId, {
        purpose: "TEST",
        workerId,
        expectedVersion,
        prompt,
        userText,
        isReadByOthers: false,
        conversationId: undefined,
        approvalPolicy: undefined,
        attachmentIds,
      }),

    startRun: (workspaceId: string, request: Omit<StartRequest, "purpose">) =>
      start(workspaceId, { kind: "AGENT", ...request, purpose: "RUN" }),

    async loadTest(workspaceId: string, attemptId: string, afterSeq: number): Promise<AgentTestSnapshot> {
      const { tenantId, bearer } = await target(workspaceId, attemptId);
      if (!isCount(afterSeq)) throw new Error("DESKTOP_AGENT_TEST_SEQUENCE_INVALID");
      const { execution, messages } = await loadAgentExecutionSnapshotWithClient(
        client,
        tenantId,
        attemptId,
        afterSeq,
        bearer,
      );
      if (isTerminalExecutionState(execution.state)) forget(attemptId);
      return present({
        state: execution.state,
        waitsForModel: execution.waitsForModel,
        awaySince: execution.awaySince,
        omissions: execution.omissions,
        fencingToken: execution.fencingToken,
        progressSummary: execution.progressSummary ?? "",
        resultSummary: execution.resultSummary ?? "",
        runtimeId: execution.runtimeId,
        queueReason: execution.queueReason,
        computer: execution.computer,
        failureCode: execution.failureCode,
        failureOperatorAction: execution.failureOperatorAction,
        failureMessage: execution.failureSafeMessage,
        cancelReason: execution.cancelReason,
        startedAt: execution.startedAt,
        lastActivityAt: execution.lastActivityAt,
        usage: execution.usage,
        messages,
      });
    },

    /** Also cancels runs and delegated mentions. */
    async cancelTest(workspaceId: string, attemptId: string): Promise<void> {
      const { tenantId, bearer } = await target(workspaceId, attemptId);
      try {
        await client.cancelExecutionV1(tenantId, attemptId, { reason: CANCEL_REASON }, bearer);
      } finally {
        forget(attemptId);
      }
    },

    async cancelExecutions(
      workspaceId: string,
      workerId: string,
      kind: WorkerKind = "AGENT",
    ): Promise<number> {
      const { path, bearer } = await target(workspaceId, workerId);
      const cancel =
        kind === "AGENT" ? client.cancelAgentExecutionsV1 : client.cancelDigitalEmployeeExecutionsV1;
      return (await cancel(...path, bearer)).requested;
    },

    async loadExecutionMessages(
      workspaceId: string,
      workItemId: string | undefined,
      attemptId: string,
      afterSeq: number,
    ): Promise<readonly ExecutionMessage[]> {
      const { tenantId, bearer } = await target(workspaceId, attemptId, workItemId ?? attemptId);
      if (!isCount(afterSeq)) throw new Error("DESKTOP_AGENT_MESSAGE_CURSOR_INVALID");
      const execution = await client.getExecutionV1(tenantId, attemptId, bearer);
      const isOtherItem =
        workItemId !== undefined && !isSameId(execution.workItemId ?? undefined, workItemId);
      if (!isSameId(execution.workspaceId, workspaceId) || isOtherItem)
        throw new Error("DESKTOP_AGENT_EXECUTION_SCOPE_INVALID");
      const known = { ...client, getExecutionV1: async () => execution };
      return (await loadAgentExecutionSnapshotWithClient(known, tenantId, attemptId, afterSeq, bearer))
        .messages;
    },
  };
}
