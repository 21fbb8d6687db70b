import type { DesktopAuthState, SignedInState } from "../../../shared/identity/authState.ts";
import { identityChanged } from "../ownerAccess.ts";
import type { DesktopAuthCollaborators } from "./core.ts";
import { desktopWorkspace } from "./desktopWorkspace.ts";
import { invitationOperations } from "./invitations/invitations.ts";
import { loginOperations, type LoginCollaborators } from "./login/login.ts";
import { profileOperations } from "./profile/profile.ts";
import { SIGNED_OUT, signedInStatus } from "./status.ts";
import { storedLogin } from "./storedLogin.ts";
import { usableSession } from "./usableSession.ts";
import { workspaceAuthorizations } from "./workspaces/authorizations.ts";
import { workspaceOperations } from "./workspaces/workspaces.ts";

/** The signed-in state with its login, for binding work to it. It never leaves the host. */
export type WorkbenchIdentity = SignedInState & { readonly loginSessionId: string };

/**
 * Owns the login on this desktop. Every other service gets its bearer token and the signed-in identity
 * here. One a process, made of its groups of operations.
 */
export function createDesktopAuthService(collaborators: DesktopAuthCollaborators & LoginCollaborators) {
  const { client, sessions, now } = collaborators;
  const login = storedLogin(sessions, () => status.invalidateStatusCache());
  const usable = usableSession(client, sessions, login, now, collaborators.deleted);
  const workspace = desktopWorkspace();
  const remember = (state?: DesktopAuthState): void => authorizations.rememberWorkspaceAuthorization(state);
  const status = signedInStatus({ client, sessions, login, usable, workspace, now, remember });
  const core = { ...collaborators, ...login, ...usable, ...workspace, ...status };
  const authorizations = workspaceAuthorizations(core);
  const logins = loginOperations(core, collaborators);

  return {
    ...core,
    ...authorizations,
    ...logins,
    ...workspaceOperations(core),
    ...invitationOperations(core),
    ...profileOperations(core, () => logins.clearRememberedLogin(false)),

    /** For binding what the host does to the login that requested it, also while offline. */
    loadWorkbenchIdentity: async (): Promise<WorkbenchIdentity> => {
      const session = await core.localSessionIdentity();
      const state = await core.localStatus();
      const isStillSignedIn =
        state.authenticated &&
        state.actorId === session.actorId &&
        (await core.isCurrentLogicalSession(session));
      if (!isStillSignedIn) throw identityChanged();
      return { ...state, loginSessionId: session.sessionId };
    },

    /** Also works offline. The control plane is notified if reachable. */
    logout: async (): Promise<DesktopAuthState> => {
      const session = await sessions.load().catch(() => null);
      const notified =
        session &&
        client.logoutV1({ sessionId: session.sessionId }, session.accessToken).catch(() => undefined);
      await login.clearSession();
      await notified;
      return SIGNED_OUT;
    },
  };
}

export type DesktopAuthService = ReturnType<typeof createDesktopAuthService>;
