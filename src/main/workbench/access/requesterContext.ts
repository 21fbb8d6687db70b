/*
 * Builds the description of the requester that goes to an agent: locale, name, personal
 * preferences and the workspace's context. Membership is checked first, then the workspace is
 * switched if the call is unbound, and only then are preferences read.
 */
import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import { canUseWorkbenchWorkspace, currentWorkbenchAccess } from "../../identity/ownerAccess.ts";

const SCOPE_DENIED = "WORKBENCH_REQUESTER_CONTEXT_SCOPE_DENIED";

function requireMembership(state: DesktopAuthState, workspaceId: string) {
  if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
  const workspace = state.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) throw new Error(SCOPE_DENIED);
  return { state, workspace };
}

/** Identifies the requester to the agent. A call bound to an owner never switches the member's workspace. */
export async function resolveDesktopWorkbenchRequesterContext(
  identity: Pick<DesktopAuthService, "status" | "selectWorkspace">,
  settings: { getPersonalPreferences(workspaceId: string): Promise<{ readonly aboutMe: string }> },
  workspaceId: string,
): Promise<RequesterContext> {
  let member = requireMembership(await identity.status(), workspaceId);
  // With w1 current and w2 requested, an unbound call selects w2; a bound one reads w2 and leaves
  // w1 selected.
  if (!currentWorkbenchAccess() && member.state.currentWorkspaceId !== workspaceId) {
    // Selecting returns a new state, so membership is checked again and the old state discarded.
    member = requireMembership(await identity.selectWorkspace(workspaceId), workspaceId);
  }
  const { state, workspace } = member;
  // Refuses a call bound to w2 that asks for w1, even if w1 is current.
  if (!canUseWorkbenchWorkspace(state, workspaceId)) throw new Error(SCOPE_DENIED);
  const { aboutMe } = await settings.getPersonalPreferences(workspaceId);
  const { locale, displayName } = state;
  return { locale, displayName, aboutMe, enterpriseContext: workspace.agentContext };
}
