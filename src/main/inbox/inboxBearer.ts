import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { localScope, type LocalIdentity } from "../identity/localScope.ts";
import { identityChanged, runWithWorkbenchAccess, withoutWorkbenchAccess } from "../identity/ownerAccess.ts";

const DENIED = "WORKBENCH_OWNER_SCOPE_DENIED";

/** The token for a deferred delivery, only while the event's owner is the one who is signed in. */
export async function workbenchInboxBearer(
  auth: LocalIdentity & Pick<DesktopAuthService, "loadAccessToken">,
  owner: WorkbenchOwnerScope,
): Promise<string> {
  const scopeOf = localScope(auth, { denied: DENIED });
  const requireOwner = async () => {
    const scope = await scopeOf(owner.workspaceId);
    if (!sameWorkbenchOwner(scope, owner)) throw new Error(DENIED);
    return scope;
  };
  // A drain outlives the turn that started it, and perhaps that turn's login.
  const { sessionId } = await withoutWorkbenchAccess(requireOwner);
  return runWithWorkbenchAccess({ owner, loginSessionId: sessionId }, async () => {
    const token = await auth.loadAccessToken();
    // This context refuses another login. The user may also have gone to another workspace.
    await requireOwner().catch(() => {
      throw identityChanged();
    });
    return token;
  });
}
