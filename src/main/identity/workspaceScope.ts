import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi, type WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState, SignedInState, SignedInWorkspace } from "../../shared/identity/authState.ts";
import type { DesktopAuthService } from "./auth/authService.ts";
import { canUseWorkbenchWorkspace, identityChanged } from "./ownerAccess.ts";

export type ScopeIdentity = Pick<DesktopAuthService, "status" | "requireSession">;

/** Who calls and in which workspace; resolved again for each call and never sent to a page. */
export interface WorkspaceScope extends WorkbenchOwnerScope {
  readonly role: string;
  /** The login's. */
  readonly sessionId: string;
  readonly bearer: string;
  readonly workspace: SignedInWorkspace;
  readonly state: SignedInState;
  /** Call after a wait: fails when the account, the login or the workspace has changed since. */
  readonly verify: () => Promise<void>;
  /** As `verify`, for work that may outlast the token: returns the same scope with one that is still good. */
  readonly renew: () => Promise<WorkspaceScope>;
}

export interface WorkspaceApiScope extends WorkspaceScope {
  /** The control plane, called as this user in this workspace. */
  readonly api: WorkspaceApi;
  readonly renew: () => Promise<WorkspaceApiScope>;
}

export interface WorkspaceScopeRules {
  /** The code for a workspace id that is not a UUID; without it such an id is just denied. */
  readonly invalid?: string;
  /** The code for a workspace that the caller may not use. */
  readonly denied: string;
  /** The code for a change of identity during the call; "WORKBENCH_IDENTITY_CHANGED" by default. */
  readonly changed?: string;
  /** The code while nobody is signed in; "DESKTOP_AUTH_REQUIRED" by default. */
  readonly signedOut?: string;
  /** For work in the background, which goes on in all of the user's workspaces. */
  readonly isForAll?: boolean;
}

export const scopeChanged = ({ changed }: WorkspaceScopeRules): Error =>
  changed === undefined ? identityChanged() : new Error(changed);

export function requireWorkspaceId(workspaceId: string, { invalid }: WorkspaceScopeRules): void {
  if (invalid !== undefined && !isUuid(workspaceId)) throw new Error(invalid);
}

/** The workspace in the signed-in state, if the rules let the caller use it. */
export function requireWorkspace(
  state: DesktopAuthState,
  workspaceId: string,
  { denied, signedOut = "DESKTOP_AUTH_REQUIRED", isForAll }: WorkspaceScopeRules,
): { readonly state: SignedInState; readonly workspace: SignedInWorkspace } {
  if (!state.authenticated) throw new Error(signedOut);
  const workspace = state.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace || !(isForAll || canUseWorkbenchWorkspace(state, workspaceId))) throw new Error(denied);
  return { state, workspace };
}

/**
 * The check that every workspace service starts with: a valid id, signed in ("DESKTOP_AUTH_REQUIRED"), and
 * the current workspace, or for an agent's work the one in which that has begun: it goes on there after its
 * user has left. With a client, the scope's `api` fills in tenant, workspace and token.
 *
 *     const scopeOf = workspaceScope(identity, { invalid: "NOTE_ID_INVALID", denied: "NOTE_SCOPE_DENIED" }, client);
 *     const { api } = await scopeOf(workspaceId);
 *     await api.renameNoteV1(noteId, tag, { name });
 *
 * Operations that take their workspace from a header need `workspaceClient` in place of the client.
 */
export function workspaceScope(
  identity: ScopeIdentity,
  rules: WorkspaceScopeRules,
  client: ControlPlaneClient | ((workspaceId: string) => ControlPlaneClient),
): (workspaceId: string) => Promise<WorkspaceApiScope>;
export function workspaceScope(
  identity: ScopeIdentity,
  rules: WorkspaceScopeRules,
): (workspaceId: string) => Promise<WorkspaceScope>;
export function workspaceScope(
  identity: ScopeIdentity,
  rules: WorkspaceScopeRules,
  client?: ControlPlaneClient | ((workspaceId: string) => ControlPlaneClient),
) {
  async function resolve(workspaceId: string) {
    const { state, workspace } = requireWorkspace(await identity.status(), workspaceId, rules);
    const { actorId, sessionId, accessToken } = await identity.requireSession();
    if (actorId !== state.actorId) throw scopeChanged(rules);
    const owner = { tenantId: workspace.tenantId, workspaceId, actorId };
    return { owner, sessionId, bearer: accessToken, workspace, state };
  }

  function scopeFor({ owner, sessionId, ...rest }: Awaited<ReturnType<typeof resolve>>): WorkspaceScope {
    const { workspaceId } = owner;
    const resolveSame = async () => {
      const now = await resolve(workspaceId);
      if (now.sessionId !== sessionId || !sameWorkbenchOwner(owner, now.owner)) throw scopeChanged(rules);
      return now;
    };
    return {
      ...owner,
      ...rest,
      ...(client && {
        api: workspaceApi(typeof client === "function" ? client(workspaceId) : client, {
          ...owner,
          bearer: rest.bearer,
        }),
      }),
      role: rest.workspace.role,
      sessionId,
      renew: async () => scopeFor(await resolveSame()),
      async verify() {
        await resolveSame();
      },
    };
  }

  return async (workspaceId: string): Promise<WorkspaceScope> => {
    requireWorkspaceId(workspaceId, rules);
    return scopeFor(await resolve(workspaceId));
  };
}

/** Throws `code` unless the caller owns or administers the workspace. */
export function requireWorkspaceAdmin({ role }: Pick<WorkspaceScope, "role">, code: string): void {
  if (role !== "OWNER" && role !== "ADMIN") throw new Error(code);
}
