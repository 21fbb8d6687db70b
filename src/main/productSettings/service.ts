import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { canUseWorkbenchWorkspace, identityChanged } from "../identity/ownerAccess.ts";
import type { ProductSettingsCore } from "./core.ts";
import { personalPreferences } from "./personalPreferences.ts";

/**
 * Settings of members and workspaces. The control plane keeps them all; a page names a workspace, and who
 * asks is found out afresh with each call.
 */
export function createDesktopProductSettingsService(
  client: ControlPlaneClient,
  identity: Pick<DesktopAuthService, "status" | "requireSession">,
) {
  const core: ProductSettingsCore = {
    client,
    async authorize(workspaceId) {
      if (!isUuid(workspaceId)) throw new Error("DESKTOP_REPOSITORY_WORKSPACE_INVALID");
      const state = await identity.status();
      if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
      if (!canUseWorkbenchWorkspace(state, workspaceId)) {
        throw new Error("DESKTOP_REPOSITORY_WORKSPACE_SCOPE_DENIED");
      }
      const { actorId, accessToken } = await identity.requireSession();
      if (actorId !== state.actorId) throw identityChanged();
      return accessToken;
    },
  };
  return personalPreferences(core);
}

export type DesktopProductSettingsService = ReturnType<typeof createDesktopProductSettingsService>;
