import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { canUseWorkbenchWorkspace } from "../identity/ownerAccess.ts";
import { requireWorkspaceAdmin, workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { unifiedTodoAdministration } from "../externalTodos/administration.ts";
import { todoAuthorizations } from "../externalTodos/authorizations.ts";
import { autoApprovals } from "../externalTodos/autoApprovals.ts";
import type { ExternalTodoCore } from "../externalTodos/core.ts";
import { externalTodoListings } from "../externalTodos/listings.ts";
import { workbenchKeltTools } from "../externalTodos/workbenchTools.ts";
import { externalTodoWorkflow } from "../externalTodos/workflow.ts";
import { administrationCalls } from "./administrationCalls.ts";
import { connections } from "./connections.ts";
import { SETTINGS_SCOPE, type ProductSettingsAuthorization, type ProductSettingsCore } from "./core.ts";
import { firstRunGuide } from "./firstRunGuide.ts";
import { folderConsent } from "./folderConsent.ts";
import { personalPreferences } from "./personalPreferences.ts";
import { repositories } from "./repositories.ts";
import { workspaceFeatures } from "./workspaceFeatures.ts";

/**
 * Settings of members and workspaces. The control plane keeps them all; a page names a workspace, and who
 * is calling is resolved again on each call.
 */
export function createDesktopProductSettingsService(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
  authorization?: ProductSettingsAuthorization,
) {
  const scopeOf = workspaceScope(identity, SETTINGS_SCOPE);
  const core: ProductSettingsCore = {
    client,
    scopeOf,
    // The scope is resolved anew for each token, so a workspace that the caller may no longer use
    // yields an error and no token.
    authorize: async (workspaceId) => (await scopeOf(workspaceId)).bearer,
    async managementScope(workspaceId) {
      // The role is checked before the scope is handed out, so a plain member's call ends here,
      // before it has a token to send.
      const scope = await scopeOf(workspaceId);
      requireWorkspaceAdmin(scope, "DESKTOP_REPOSITORY_MANAGE_DENIED");
      return scope;
    },
    authorization,
  };
  // The two maps are created once per service and shared by all to-do groups, so what one group
  // puts there the others can find.
  const todos: ExternalTodoCore = {
    scopeOf: workspaceScope(identity, SETTINGS_SCOPE, client),
    // This works from the sign-in status alone and needs no token. Being signed out, not belonging
    // to the workspace and not being allowed to use it all end in the same refusal.
    async ownerOf(workspaceId) {
      const state = await identity.status();
      const workspace = state.authenticated && state.workspaces.find(({ id }) => id === workspaceId);
      if (!workspace || !canUseWorkbenchWorkspace(state, workspaceId)) throw new Error(SETTINGS_SCOPE.denied);
      return { tenantId: workspace.tenantId, workspaceId, actorId: state.actorId };
    },
    kelt: authorization?.kelt,
    authorization,
    applications: new Map(),
    authorizations: new Map(),
    // Without an authorization, or without a reporter in it, the failure is dropped, so callers
    // need not check for either.
    reportFailure: (code, facts) => authorization?.reportFailure?.(code, facts),
  };
  // Made once and kept in a variable, because the workbench tools below must work with the same
  // object that the service exposes.
  const authorizations = todoAuthorizations(todos);
  return {
    ...administrationCalls(core),
    ...connections(core),
    ...autoApprovals(todos),
    ...authorizations,
    ...externalTodoListings(todos),
    ...externalTodoWorkflow(todos),
    ...unifiedTodoAdministration(todos),
    ...firstRunGuide(core),
    ...folderConsent(core),
    ...personalPreferences(core),
    ...repositories(core),
    ...workbenchKeltTools(todos, authorizations),
    ...workspaceFeatures(core),
  };
}

export type DesktopProductSettingsService = ReturnType<typeof createDesktopProductSettingsService>;
