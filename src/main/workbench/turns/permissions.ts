import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  AgentPermissionRequest,
  WorkbenchPermissionRequest,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchPermissionDecision } from "../../../shared/workbench/inputs.ts";
import {
  chosenPolicy,
  type StoredWorkbenchSession,
  type WorkbenchApprovalPolicy,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { PermissionResolvedUpdate } from "../../agentRuntime/sessionUpdate.ts";
import { finishInboxPermission, openInboxPermission } from "../engine/inbox.ts";
import {
  isActive,
  sessionNotRunning,
  type WorkbenchEngine,
  type WorkbenchResidentSession,
} from "../engine/state.ts";
import {
  isDesktopPermissionOption,
  requirePermissionIdentifier,
  requireSessionId,
  requireWorkbenchApprovalPolicy,
} from "../engine/validation.ts";

const OPTION_INVALID = "WORKBENCH_PERMISSION_OPTION_INVALID";

function publishPermissions(engine: WorkbenchEngine, resident: WorkbenchResidentSession): void {
  const session = engine.records.cached(resident.session.id);
  if (session) engine.changes.publishChange(session.head, ["permissions"]);
}

export function openPermission(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  requested: AgentPermissionRequest,
): WorkbenchPermissionRequest {
  if (!isActive(engine, resident)) throw sessionNotRunning();
  const options = requested.options.filter(isDesktopPermissionOption);
  if (options.length === 0) throw new Error(OPTION_INVALID);
  const request = { ...requested, options, sessionId: resident.session.id };
  resident.permissions.set(request.requestId, request);
  openInboxPermission(engine, resident, request.requestId);
  publishPermissions(engine, resident);
  return request;
}

export function closePermission(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  resolution: PermissionResolvedUpdate,
): void {
  const { requestId, optionId, requestedTool, cancelled } = resolution;
  const open = resident.permissions.get(requestId);
  // A late resolution must not close a newer request that reuses the id.
  if (!isActive(engine, resident) || (open && open.toolCall !== requestedTool)) return;
  resident.permissions.delete(requestId);
  const isUndecided = cancelled || optionId === undefined || resident.stopRequested || resident.closing;
  finishInboxPermission(engine, resident, requestId, isUndecided ? "CANCELLED" : "HANDLED");
  publishPermissions(engine, resident);
  resident.stream.push(present({ kind: "permission-resolved", requestId, optionId }));
}

/** Takes the open requests off the screen and out of the inbox. */
export function withdrawPermissions(engine: WorkbenchEngine, resident: WorkbenchResidentSession): void {
  for (const requestId of resident.inboxPermissions.keys())
    finishInboxPermission(engine, resident, requestId, "CANCELLED");
  if (resident.permissions.size === 0) return;
  resident.permissions.clear();
  publishPermissions(engine, resident);
}

/** Withdraws the open requests and notifies the agent, which would otherwise wait for them. */
export function rejectOutstandingPermissions(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
): void {
  const requests = [...resident.permissions.values()];
  withdrawPermissions(engine, resident);
  for (const { requestId, options } of requests) {
    const option =
      options.find(({ kind }) => kind === "reject_once") ??
      options.find(({ kind }) => kind === "reject_always");
    if (option) resident.handle.resolvePermission(requestId, option.id).catch(() => undefined);
  }
}

export function pendingPermissions(engine: WorkbenchEngine, sessionId: string): WorkbenchPermissionRequest[] {
  requireSessionId(sessionId);
  return [...(engine.active.get(sessionId)?.permissions.values() ?? [])].sort(
    (a, b) => a.requestedAt - b.requestedAt,
  );
}

export async function resolvePermission(
  engine: WorkbenchEngine,
  { sessionId, requestId, optionId }: WorkbenchPermissionDecision,
): Promise<void> {
  requireSessionId(sessionId);
  requirePermissionIdentifier(requestId);
  requirePermissionIdentifier(optionId);
  const resident = engine.active.get(sessionId);
  if (!resident) throw sessionNotRunning();
  const request = resident.permissions.get(requestId);
  if (!request) throw new Error("WORKBENCH_PERMISSION_NOT_FOUND");
  if (!request.options.some(({ id }) => id === optionId)) throw new Error(OPTION_INVALID);
  await resident.handle.resolvePermission(requestId, optionId);
  // The handle also queues a resolution event; whichever comes first removes the request.
  if (resident.permissions.get(requestId) === request) {
    resident.permissions.delete(requestId);
    finishInboxPermission(engine, resident, requestId, "HANDLED");
  }
  publishPermissions(engine, resident);
}

/** Otherwise the next waiting message would take the choice back, and act without asking. */
function chooseForQueue(
  { queuedSubmissions }: WorkbenchEngine,
  sessionId: string,
  approvalPolicy: WorkbenchApprovalPolicy,
): void {
  const queued = queuedSubmissions.get(sessionId);
  if (queued)
    queuedSubmissions.set(
      sessionId,
      queued.map((each) => ({ ...each, request: { ...each.request, approvalPolicy } })),
    );
}

/** A conversation at rest, as after a restart, goes on with it. */
async function chooseForNext(
  engine: WorkbenchEngine,
  sessionId: string,
  approvalPolicy: WorkbenchApprovalPolicy,
): Promise<StoredWorkbenchSession> {
  const { head } = await engine.records.require(sessionId);
  if (head.remoteRecord) throw sessionNotRunning();
  const session = await engine.records.mutate(head, () => ({
    fields: { ...chosenPolicy(approvalPolicy), updatedAt: engine.now() },
  }));
  await engine.records.writes.flush(sessionId);
  return session.snapshot();
}

/** Updates of one session reach the runtime in the order in which they were requested. */
export async function updateApprovalPolicy(
  engine: WorkbenchEngine,
  sessionId: string,
  policy: unknown,
): Promise<StoredWorkbenchSession> {
  requireSessionId(sessionId);
  const approvalPolicy = requireWorkbenchApprovalPolicy(policy);
  await engine.opening.get(sessionId)?.done;
  const resident = engine.active.get(sessionId);
  if (!resident) return chooseForNext(engine, sessionId, approvalPolicy);
  const requireOpen = () => {
    if (!isActive(engine, resident) || resident.closing) throw sessionNotRunning();
  };
  const result = Promise.resolve(resident.approvalUpdate).then(async () => {
    await engine.records.require(sessionId);
    requireOpen();
    await resident.handle.setApprovalPolicy(approvalPolicy);
    const session = await engine.records.mutate(resident.session, () => {
      requireOpen();
      chooseForQueue(engine, sessionId, approvalPolicy);
      return { fields: { ...chosenPolicy(approvalPolicy), updatedAt: engine.now() } };
    });
    await engine.records.writes.flush(sessionId);
    return session.snapshot();
  });
  resident.approvalUpdate = result.then(
    () => undefined,
    () => undefined,
  );
  return result;
}
