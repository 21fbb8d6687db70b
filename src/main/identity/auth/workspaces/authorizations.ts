/*
 * Checks that the signed-in account may act in a workspace or read a picture, and answers with the
 * bearer token for that call. The two workspace calls share one remembered authorization: a hit
 * needs only the session, a miss reads the status and fills it. The two avatar calls leave that
 * memory alone and ask the control plane for the record and the memberships each time. The token
 * is never remembered here; it comes from the session on each call.
 */
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { identifier } from "@corvane/client-sdk/validation/schemas.ts";
import { currentWorkspace, type DesktopAuthState } from "../../../../shared/identity/authState.ts";
import { currentWorkbenchAccess, identityChanged } from "../../ownerAccess.ts";
import type { DesktopAuthCore } from "../core.ts";
import { avatarReference, profileSummary, requireWorkspace, requireWorkspaceMembership } from "../records.ts";

/** What other services need to act for the account in a workspace. */

interface CurrentWorkspaceAuthorization {
  readonly actorId: string;
  /**
   * The role as it was in the state this was taken from; a later change shows only once another
   * state is remembered or read.
   */
  readonly currentRole: string;
  readonly tenantId: string;
  readonly workspaceId: string;
}

/**
 * Carries no workspace id: the caller named the workspace, and the answer is given only if that is
 * still the remembered one.
 */
export interface AgentWorkspaceAuthorization {
  readonly actorId: string;
  readonly bearer: string;
  readonly currentRole: string;
  readonly tenantId: string;
}

const WORKSPACE_ID_INVALID = "DESKTOP_WORKSPACE_ID_INVALID";
const NOT_CURRENT = "DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED";

/**
 * Gives undefined when signed out or without a current workspace, so callers can compare
 * `?.workspaceId` without telling the two apart.
 */
function authorizationOf(state: DesktopAuthState | undefined): CurrentWorkspaceAuthorization | undefined {
  const workspace = currentWorkspace(state);
  if (!state?.authenticated || !workspace) return undefined;
  const { id: workspaceId, tenantId, role: currentRole } = workspace;
  return { actorId: state.actorId, currentRole, tenantId, workspaceId };
}

export function workspaceAuthorizations(core: DesktopAuthCore) {
  /** Cached from the last accepted state, so that a burst of calls sends no request. */
  let known: CurrentWorkspaceAuthorization | undefined;

  async function authorize(workspaceId: string): Promise<CurrentWorkspaceAuthorization & { bearer: string }> {
    // Work that began under an earlier login must not get the current login's result.
    if (currentWorkbenchAccess()) await core.requireSession();
    // Comes before the cache is compared, so a malformed id fails under its own code and not as a
    // workspace that isn't current.
    parse(identifier, workspaceId, WORKSPACE_ID_INVALID);
    // A local copy, because `known` can be replaced during the waits below. The checks and the
    // result then speak of the same authorization.
    let authorization = known;
    // With A remembered and B asked for, the status decides: if the desktop is in B by now, B
    // replaces A; if not, the call fails and A stays remembered.
    if (authorization?.workspaceId !== workspaceId) {
      const state = await core.status();
      if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
      authorization = authorizationOf(state);
      if (authorization?.workspaceId !== workspaceId) throw new Error(NOT_CURRENT);
      known = authorization;
    }
    const { actorId, accessToken } = await core.requireSession();
    // The remembered authorization may stem from another account than the session just loaded.
    // Without this check one account's role and tenant would be returned with the other's token.
    if (actorId !== authorization.actorId) throw identityChanged();
    return { ...authorization, bearer: accessToken };
  }

  return {
    /** Makes this the current state; one without a current workspace, or none, clears the cache. */
    rememberWorkspaceAuthorization(state?: DesktopAuthState): void {
      // Replaces the whole entry, so role and tenant never mix with those of an earlier workspace.
      known = authorizationOf(state);
    },

    async authorizeWorkspace(
      workspaceId: string,
    ): Promise<{ readonly bearer: string; readonly tenantId: string; readonly role: string }> {
      const { bearer, tenantId, currentRole } = await authorize(workspaceId);
      return { bearer, tenantId, role: currentRole };
    },

    async authorizeAgentWorkspace(workspaceId: string): Promise<AgentWorkspaceAuthorization> {
      const { bearer } = await authorize(workspaceId);
      // The user may have moved on while the token was loaded.
      if (known?.workspaceId !== workspaceId) throw new Error("DESKTOP_AGENT_WORKSPACE_SCOPE_DENIED");
      // Taken from the cache after the wait and not from what `authorize` returned, so a role
      // remembered in the meantime is the one handed on.
      const { actorId, currentRole, tenantId } = known;
      return { actorId, bearer, currentRole, tenantId };
    },

    /** Only the picture that the account shows in the workspace right now may be read. */
    async authorizeProfileAvatar(workspaceId: string, tenantId: string, fileId: string) {
      // All three ids are checked before the session is loaded or a request is sent.
      parse(identifier, workspaceId, WORKSPACE_ID_INVALID);
      parse(identifier, tenantId, "DESKTOP_PROFILE_AVATAR_TENANT_INVALID");
      parse(identifier, fileId, "DESKTOP_PROFILE_AVATAR_FILE_INVALID");
      const { actorId, accessToken } = await core.requireSession();
      // Neither request needs the other's answer, so they run together; if one fails, the call
      // fails.
      const [record, memberships] = await Promise.all([
        core.client.getWorkspaceProfileV1(workspaceId, accessToken),
        core.client.listWorkspacesV1(accessToken),
      ]);
      requireWorkspaceMembership(memberships, workspaceId);
      const { avatar, tenantId: owner } = profileSummary(record, actorId);
      // Both the profile's tenant and the picture's own must match. Without a picture
      // `avatar?.tenantId` is undefined, which differs from the checked `tenantId`, so
      // `avatar.objectId` is read only when there is one.
      if (owner !== tenantId || avatar?.tenantId !== tenantId || avatar.objectId !== fileId) {
        throw new Error("DESKTOP_PROFILE_AVATAR_SCOPE_DENIED");
      }
      return { bearer: accessToken, tenantId };
    },

    async authorizeWorkspaceAvatar(workspaceId: string, tenantId: string, fileId: string) {
      parse(identifier, workspaceId, WORKSPACE_ID_INVALID);
      parse(identifier, tenantId, "DESKTOP_WORKSPACE_AVATAR_TENANT_INVALID");
      parse(identifier, fileId, "DESKTOP_WORKSPACE_AVATAR_FILE_INVALID");
      const { accessToken } = await core.requireSession();
      const [workspace, memberships] = await Promise.all([
        core.client.getWorkspaceV1(workspaceId, accessToken),
        core.client.listWorkspacesV1(accessToken),
      ]);
      requireWorkspaceMembership(memberships, workspaceId);
      requireWorkspace(workspace);
      // A record with another id counts as having no picture, so it ends in the same denial below
      // as a workspace without one.
      const avatar =
        workspace.id === workspaceId && workspace.avatar
          ? avatarReference(workspace.avatar, workspace.tenantId, "DESKTOP_WORKSPACE_RESPONSE_INVALID")
          : undefined;
      if (avatar?.tenantId !== tenantId || avatar.objectId !== fileId) {
        throw new Error("DESKTOP_WORKSPACE_AVATAR_SCOPE_DENIED");
      }
      return { bearer: accessToken, tenantId };
    },
  };
}
