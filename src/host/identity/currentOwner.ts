import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";

/** For whom the host works: the signed-in account in its current workspace. */
export function currentOwner(state: DesktopAuthState): WorkbenchOwnerScope | undefined {
  if (!state.authenticated) return undefined;
  const workspace = state.workspaces.find(({ id }) => id === state.currentWorkspaceId);
  return workspace && { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId: state.actorId };
}
