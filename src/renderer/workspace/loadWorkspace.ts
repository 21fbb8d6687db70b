/*
 * Fetches the sign-in state anew, shares it with the window and picks one workspace out of it.
 */
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInWorkspace } from "../../shared/identity/authState.ts";

/** The workspace as it stands now, which the whole window then shows. */
export async function loadWorkspace(
  identity: Pick<DesktopBridgeApi["identity"], "status">,
  workspaceId: string,
  onState: (state: DesktopAuthState) => void,
): Promise<SignedInWorkspace> {
  const state = await identity.status();
  // Comes before the check, so the window learns of the change even when the workspace is gone.
  onState(state);
  const workspace = state.authenticated && state.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) throw new Error("DESKTOP_WORKSPACE_SCOPE_DENIED");
  return workspace;
}
