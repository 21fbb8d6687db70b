import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import type { ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { DirectExecutionBody } from "@corvane/client-sdk/runtimeIdentity/directExecution.ts";
import { normalizeDirectExecution } from "../../runtimeIdentity/directExecution.ts";
import type { AgentServiceScope, AgentsContext } from "../context.ts";

const EXECUTION_TIMEOUT_MS = 30 * 60_000;
const QUEUE_TIMEOUT_MS = 5 * 60_000;

interface Enqueued {
  readonly id: string;
  readonly state: ExecutionState;
  readonly createdAt: string;
  readonly runtimeId: string;
}

export function requireRuntimeIdentity({ runtimeIdentity }: AgentsContext) {
  if (!runtimeIdentity) throw new Error("DESKTOP_RUNTIME_IDENTITY_UNAVAILABLE");
  return runtimeIdentity;
}

/** The desktop's own checks, which fail before any request is sent. */
const provesNothingEnqueued = (failure: unknown) => failureCode(failure)?.startsWith("DESKTOP_") === true;

type Invocation = NonNullable<DirectExecutionBody["agentInvocation"]>;

/** Another try after a lost response starts no second run. */
const startOnce = createRetryKeys();

/** Enqueues on this desktop, or on the member's default runtime when the desktop's identity cannot serve. */
export const enqueueInvocation = (
  context: AgentsContext,
  scope: AgentServiceScope,
  workerId: string,
  invocation: Invocation,
): Promise<Enqueued> =>
  startOnce(JSON.stringify([scope.workspaceId, workerId, invocation]), (key) =>
    enqueue(context, scope, workerId, invocation, key),
  );

async function enqueue(
  context: AgentsContext,
  { tenantId, workspaceId, bearer }: AgentServiceScope,
  workerId: string,
  agentInvocation: Invocation,
  key: string,
): Promise<Enqueued> {
  const { client } = context;
  const { prompt: taskBrief, agentTestRun } = agentInvocation;
  const idempotencyKey = `desktop-agent-${agentTestRun ? "test" : "run"}-${key}`;
  const direct = {
    workerId,
    idempotencyKey,
    request: { taskBrief, timeoutMs: EXECUTION_TIMEOUT_MS, queueTimeoutMs: QUEUE_TIMEOUT_MS },
    agentInvocation,
  };
  try {
    const { id, state, createdAt, effectiveLogicalRuntimeId } = await requireRuntimeIdentity(
      context,
    ).enqueueDirect(direct, workspaceId);
    return { id, state: state as ExecutionState, createdAt, runtimeId: effectiveLogicalRuntimeId };
  } catch (failure) {
    if (!provesNothingEnqueued(failure)) {
      // Only the response may have been lost. The same key and body return that attempt instead of a second one.
      const {
        timeoutMs: _timeout,
        queueTimeoutMs: _queueTimeout,
        ...sameBody
      } = normalizeDirectExecution(direct);
      return client.enqueueExecutionV2(tenantId, sameBody, bearer);
    }
  }
  const { defaultLogicalRuntimeId } = await client.getOwnDefaultLogicalRuntimeV2(
    tenantId,
    workspaceId,
    bearer,
  );
  if (!defaultLogicalRuntimeId) throw new Error("EXECUTION_PRINCIPAL_DEFAULT_RUNTIME_REQUIRED");
  const request = { taskBrief, timeout: "PT30M", queueTimeout: "PT5M" };
  return client.enqueueExecutionV2(
    tenantId,
    { workerId, idempotencyKey: `${idempotencyKey}-elsewhere`, request, agentInvocation },
    bearer,
  );
}
