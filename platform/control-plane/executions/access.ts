/*
 * Decides who may see an execution and who may steer it. requireVisible loads it, checks tenant
 * and visibility, and then the membership; requireOwn adds that the caller must be its requester.
 * visibleInTenant puts a similar test into SQL, for queries over many executions.
 */
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { ApiError, type ControlPlane, type Principal } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { executionNotFound, requireExecution, selectExecutions, visibleTo, type Execution } from "./store.ts";

/** Most operations on executions name only the tenant, so the server can't check the workspace for them. */

export const isVisible = (
  plane: ControlPlane,
  { id, requesterId }: ExecutionRecord,
  actorId: string,
): boolean =>
  requesterId === actorId ||
  selectExecutions(plane, fragment`id = ${id} AND ${visibleTo(plane, actorId)}`).length > 0;

export function requireVisible(
  plane: ControlPlane,
  caller: Pick<Principal, "actorId">,
  tenantId: string,
  attemptId: string,
  role?: WorkspaceRole,
): Execution {
  const execution = requireExecution(plane, attemptId);
  const { record } = execution;
  // A wrong tenant and a lack of visibility end in the same error as each other, so the answer
  // doesn't tell which of them it was.
  if (record.tenantId !== tenantId || !isVisible(plane, record, caller.actorId)) throw executionNotFound();
  // Being the requester is enough for isVisible but not here: membership in the workspace is
  // checked for them, too.
  requireMembership(plane, caller, record.workspaceId, role);
  return execution;
}

/** Whatever makes the agent act is up to the member on whose computer it works. */
export function requireOwn(
  plane: ControlPlane,
  caller: Pick<Principal, "actorId">,
  tenantId: string,
  attemptId: string,
): Execution {
  const execution = requireVisible(plane, caller, tenantId, attemptId, "MEMBER");
  // Comes after the visibility check, so this error reaches only those who may see the execution
  // anyway.
  if (execution.record.requesterId !== caller.actorId)
    throw new ApiError(403, "EXECUTION_REQUESTER_REQUIRED");
  return execution;
}

export const visibleInTenant = (plane: ControlPlane, { actorId }: Principal, tenantId: string): Fragment =>
  fragment`${visibleTo(plane, actorId)} AND workspace_id IN (
    SELECT workspace_id FROM memberships JOIN workspaces ON workspaces.id = workspace_id
    WHERE actor_id = ${actorId} AND tenant_id = ${tenantId} AND disabled = 0)`;

/**
 * Empty when there is no such membership.
 */
export const displayNameOf = ({ sql }: ControlPlane, workspaceId: string, actorId: string): string =>
  (sql.get`SELECT display_name FROM memberships WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`?.[
    "display_name"
  ] ?? "") as string;
