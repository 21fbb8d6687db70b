import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { DesktopAuthService } from "./auth/authService.ts";
import { sameLogicalSession, type LogicalSession } from "./auth/records.ts";
import { identityChanged } from "./ownerAccess.ts";
import {
  requireWorkspace,
  requireWorkspaceId,
  scopeChanged,
  type WorkspaceScopeRules,
} from "./workspaceScope.ts";

/** The login as this computer knows it. It can't ask the control plane who is signed in. */
export type LocalIdentity = Pick<DesktopAuthService, "localStatus" | "localSessionIdentity">;

export interface LocalLogin extends LogicalSession {
  /** Call after a wait: fails once the account or the login is another one. */
  readonly verify: () => Promise<void>;
}

export interface LocalScope extends WorkbenchOwnerScope, LocalLogin {
  readonly locale: Locale;
}

/** The login alone, for work that has no workspace yet. */
export async function localLogin(
  identity: Pick<LocalIdentity, "localSessionIdentity">,
  changed: () => Error = identityChanged,
): Promise<LocalLogin> {
  const login = await identity.localSessionIdentity();
  return {
    ...login,
    async verify() {
      if (!sameLogicalSession(login, await identity.localSessionIdentity())) throw changed();
    },
  };
}

/**
 * As `workspaceScope`, for what is stored on this computer: it works without a connection for as long as the
 * login lasts, and gives no right to call the control plane.
 */
export function localScope(identity: LocalIdentity, rules: WorkspaceScopeRules) {
  return async (workspaceId: string): Promise<LocalScope> => {
    requireWorkspaceId(workspaceId, rules);
    const { state, workspace } = requireWorkspace(await identity.localStatus(), workspaceId, rules);
    const login = await localLogin(identity, () => scopeChanged(rules));
    if (login.actorId !== state.actorId) throw scopeChanged(rules);
    return { ...login, workspaceId, tenantId: workspace.tenantId, locale: state.locale };
  };
}
