/*
 * Takes this desktop into a workspace the account has just joined, whether by link or by personal
 * invitation. The membership is confirmed first, then the account's choice is changed if it
 * differs, then this desktop's own.
 */
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import type { DesktopAuthCore } from "../core.ts";
import { allMemberships } from "../records.ts";
import { requireSelected, selectForAccount } from "../workspaces/selection.ts";

/** Goes on in a workspace that the account has just joined. */
export async function enterJoinedWorkspace(
  core: DesktopAuthCore,
  session: LoginSession,
  workspaceId: string,
): Promise<DesktopAuthState> {
  const memberships = await core.client.listWorkspacesV1(session.accessToken);
  if (!allMemberships(memberships).some((membership) => membership.workspaceId === workspaceId)) {
    throw new Error("DESKTOP_INVITATION_MEMBERSHIP_MISSING");
  }
  if (memberships.current?.workspaceId !== workspaceId) {
    requireSelected(await selectForAccount(core, session, memberships, workspaceId), workspaceId);
  }
  // Reached only when the account's choice is settled; a failure above leaves the desktop's
  // earlier choice as it was.
  core.rememberDesktopWorkspaceSelection(session, workspaceId);
  return core.refreshStatus();
}
