import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { DesktopAuthService } from "./auth/authService.ts";
import { sameLogicalSession } from "./auth/records.ts";
import {
  requireWorkspace,
  requireWorkspaceId,
  scopeChanged,
  type WorkspaceScopeRules,
} from "./workspaceScope.ts";

/** The login as this computer knows it. It can't ask the control plane who is signed in. */
export type LocalIdentity = Pick<DesktopAuthService, "localStatus" | "localSessionIdentity">;

export interface LocalScope extends WorkbenchOwnerScope {
  readonly locale: Locale;
  /** Call after a wait: fails once the account or the login is another one. */
  readonly verify: () => Promise<void>;
}

/**
 * As `workspaceScope`, for what is stored on this computer: it works without a connection for as long as the
 * login lasts, and gives no right to call the control plane.
 */
export function localScope(identity: LocalIdentity, rules: WorkspaceScopeRules) {
  return async (workspaceId: string): Promise<LocalScope> => {
    requireWorkspaceId(workspaceId, rules);
    const { state, workspace } = requireWorkspace(await identity.localStatus(), workspaceId, rules);
    const login = await identity.localSessionIdentity();
    const { actorId, locale } = state;
    if (login.actorId !== actorId) throw scopeChanged(rules);
    return {
      workspaceId,
      tenantId: workspace.tenantId,
      actorId,
      locale,
      async verify() {
        if (!sameLogicalSession(login, await identity.localSessionIdentity())) throw scopeChanged(rules);
      },
    };
  };
}
