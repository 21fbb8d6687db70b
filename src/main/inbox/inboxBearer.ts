import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopAuthService, WorkbenchIdentity } from "../identity/auth/authService.ts";
import { identityChanged, runWithWorkbenchAccess, withoutWorkbenchAccess } from "../identity/ownerAccess.ts";

const isOwner = (identity: WorkbenchIdentity, { tenantId, workspaceId, actorId }: WorkbenchOwnerScope) =>
  identity.actorId === actorId &&
  identity.currentWorkspaceId === workspaceId &&
  identity.workspaces.some((workspace) => workspace.id === workspaceId && workspace.tenantId === tenantId);

/** The token for a deferred delivery, only while the event's owner is the one who is signed in. */
export async function workbenchInboxBearer(
  auth: Pick<DesktopAuthService, "loadWorkbenchIdentity" | "loadAccessToken">,
  owner: WorkbenchOwnerScope,
): Promise<string> {
  // A drain outlives the turn that started it, and perhaps that turn's login.
  const identity = await withoutWorkbenchAccess(() => auth.loadWorkbenchIdentity());
  if (!isOwner(identity, owner)) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  const { loginSessionId } = identity;
  return runWithWorkbenchAccess({ owner, loginSessionId }, async () => {
    const token = await auth.loadAccessToken();
    const current = await auth.loadWorkbenchIdentity();
    if (current.loginSessionId !== loginSessionId || !isOwner(current, owner)) throw identityChanged();
    return token;
  });
}
