import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { currentWorkspace, type DesktopAuthState } from "../../shared/identity/authState.ts";

export { sameWorkbenchOwner as sameScope } from "@corvane/client-sdk/identity/sessionScope.ts";

/** An owner scope whose three ids are UUIDs. Each has its own machine key and registration. */
export type RuntimeIdentityScope = WorkbenchOwnerScope;

export function validateScope({
  tenantId,
  workspaceId,
  actorId,
}: RuntimeIdentityScope): RuntimeIdentityScope {
  if (![tenantId, workspaceId, actorId].every(isUuid)) throw new Error("RUNTIME_IDENTITY_SCOPE_INVALID");
  return { tenantId, workspaceId, actorId };
}

/** Undefined when signed out or without a current workspace. */
export function runtimeScopeFromAuthState(state: DesktopAuthState): RuntimeIdentityScope | undefined {
  if (!state.authenticated || !state.currentWorkspaceId) return undefined;
  const workspace = currentWorkspace(state);
  if (!workspace) throw new Error("RUNTIME_IDENTITY_WORKSPACE_SCOPE_INVALID");
  return validateScope({ tenantId: workspace.tenantId, workspaceId: workspace.id, actorId: state.actorId });
}
