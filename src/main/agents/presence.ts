/*
 * Works out how workers appear on the pages and whether this desktop can run work for them.
 * Presentation parses a record and adds a derived online state and a picture address. The
 * execution location policy is read through the shared cache, and together with the local health
 * snapshot it decides which presence projection applies.
 */
import type { PresenceProjection } from "@corvane/client-sdk/agents/directory.ts";
import type { AgentExecutionLocationPolicy } from "@corvane/client-sdk/agents/pageData.ts";
import {
  parseAgent,
  type Agent,
  type AgentRecord,
  type OnlineState,
  type WorkerSummary,
} from "@corvane/client-sdk/agents/workers.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { AgentServiceScope, AgentsContext } from "./context.ts";

/**
 * Archiving is looked at first: an archived employee with 2 active executions is DISABLED, not
 * BUSY. Other archived workers keep the state they came with; for the rest, one execution or more
 * means BUSY.
 */
export function presenceOf(
  worker: Pick<Agent, "workerKind" | "lifecycle" | "activeExecutions" | "onlineState">,
): OnlineState {
  if (worker.lifecycle === "ARCHIVED")
    return worker.workerKind === "DIGITAL_EMPLOYEE" ? "DISABLED" : worker.onlineState;
  return worker.activeExecutions > 0 ? "BUSY" : "ONLINE";
}

/**
 * Returns the same object when there is no picture, so a caller mustn't count on a copy.
 */
export const withAvatarUrl = <Worker extends WorkerSummary>(workspaceId: string, worker: Worker): Worker =>
  worker.avatarObjectId
    ? { ...worker, avatarUrl: inlineContentUrl(workspaceId, worker.avatarObjectId) }
    : worker;

/** A worker as pages get it. */
export const presentWorker = (record: AgentRecord): Agent =>
  withAvatarUrl(record.workspaceId, { ...parseAgent(record), onlineState: presenceOf(record) });

/** Undefined when it can't be read, which is never cached. */
export async function statusExecutionLocationPolicy(
  { client, cache }: AgentsContext,
  { tenantId, workspaceId, bearer }: AgentServiceScope,
  refresh = false,
): Promise<AgentExecutionLocationPolicy | undefined> {
  const policies = cache.executionLocationPolicies;
  if (!refresh && policies.has(workspaceId)) return policies.get(workspaceId);
  // Unpacking the answer belongs to the attempt too, so one without `rollout` counts as
  // unreadable.
  try {
    const { mode, rollout } = await client.getExecutionLocationPolicyV2(tenantId, workspaceId, bearer);
    const { requesterPolicyEnforced } = rollout;
    policies.set(workspaceId, {
      mode,
      allowCrossComputerExecution: mode === "MEMBER_SELECTABLE",
      requesterPolicyEnforced,
    });
  } catch {
    // Drops the earlier policy as well, so a failed refresh doesn't bring back an outdated one.
    policies.delete(workspaceId);
  }
  return policies.get(workspaceId);
}

/**
 * Whether this desktop can take work now; undefined where members choose the computer. Reads only the health
 * snapshot: the supervisor's queue can be busy for seconds, and a page would wait.
 */
function requesterRuntimeReady(
  { runtimeIdentity }: AgentsContext,
  workspaceId: string,
  policy: AgentExecutionLocationPolicy | undefined,
): boolean | undefined {
  if (!runtimeIdentity || policy?.mode !== "REQUESTER_RUNTIME_CV_AGENT_ONLY") return undefined;
  // The workspace is compared twice, in the health data and in the daemon's binding. A daemon
  // without a binding passes; one bound to another workspace doesn't.
  const { state, identity, daemon, ...health } = runtimeIdentity.healthSnapshot();
  return (
    state === "READY" &&
    health.workspaceId === workspaceId &&
    identity.state === "READY" &&
    identity.readiness === "READY" &&
    (daemon.state === "running" || daemon.state === "externally-managed") &&
    (daemon.binding?.workspaceId ?? workspaceId) === workspaceId
  );
}

export function digitalEmployeePresenceProjection(
  ...desktop: Parameters<typeof requesterRuntimeReady>
): PresenceProjection {
  // Undefined has to be told apart from false: it leaves presence to the control plane, while
  // false reports this runtime as offline.
  const isReady = requesterRuntimeReady(...desktop);
  if (isReady === undefined) return "AUTHORITATIVE";
  return isReady ? "REQUESTER_RUNTIME_READY" : "REQUESTER_RUNTIME_OFFLINE";
}
