import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { ProductSettingsCore } from "./core.ts";
import { firstRunGuide } from "./firstRunGuide.ts";
import { personalPreferences } from "./personalPreferences.ts";

/**
 * Settings of members and workspaces. The control plane keeps them all; a page names a workspace, and who
 * asks is found out afresh with each call.
 */
export function createDesktopProductSettingsService(client: ControlPlaneClient, identity: ScopeIdentity) {
  const scopeOf = workspaceScope(identity, {
    invalid: "DESKTOP_REPOSITORY_WORKSPACE_INVALID",
    denied: "DESKTOP_REPOSITORY_WORKSPACE_SCOPE_DENIED",
    followsOwner: true,
  });
  const core: ProductSettingsCore = {
    client,
    scopeOf,
    authorize: async (workspaceId) => (await scopeOf(workspaceId)).bearer,
  };
  return { ...firstRunGuide(core), ...personalPreferences(core) };
}

export type DesktopProductSettingsService = ReturnType<typeof createDesktopProductSettingsService>;
