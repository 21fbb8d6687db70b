/*
 * Provides the tabs service, which keeps tabs apart by control plane address, tenant and actor.
 * The service's code is imported lazily, and its load is queued among the preloads. Each scope is
 * resolved from the local sign-in state, and its hash names the folder of the store.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

/** Whether a tab may show this work item: false when it is gone or out of reach; other failures reject. */
export const workItemAvailability = serviceToken<
  (workspaceId: string, workItemId: string) => Promise<boolean>
>("DESKTOP_WORK_ITEMS_UNAVAILABLE");

export const tabs: StartStep = {
  name: "tabs",
  run(host) {
    const { baseUrl, service: auth } = host.use(desktopAuth);
    // The folder's name derives from this string, so another order or a further part would leave
    // saved tabs where nobody looks.
    const scopeOf = (
      address: string,
      { tenantId, actorId }: Pick<WorkbenchOwnerScope, "tenantId" | "actorId">,
    ) => JSON.stringify([address, tenantId, actorId]);
    // Finds an owner's files from the owner alone, without a sign-in. It matches what the service
    // writes only while the owner's control plane address equals baseUrl.
    const root = host.memberFolder("tabs", async (owner, folder) => {
      const { JsonTabStore, tabScopeDirectory } = await import("./jsonTabStore.ts");
      const directory = tabScopeDirectory(folder, scopeOf(owner.controlPlane, owner));
      return new JsonTabStore(directory).files(owner.workspaceId);
    });

    async function resolveScope(workspaceId: string): Promise<string> {
      const state = await auth.localStatus();
      const workspace = currentWorkspace(state);
      // Refuses a workspace that is no longer the current one, so tabs are not stored under
      // another account.
      if (!state.authenticated || workspace?.id !== workspaceId)
        throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
      return scopeOf(baseUrl, { tenantId: workspace.tenantId, actorId: state.actorId });
    }

    const service = lazy(async () => {
      const [{ createAccountWorkspaceTabs, workItemIdForTabRoute }, { JsonTabStore, tabScopeDirectory }] =
        await Promise.all([import("../../main/tabs/accountTabs.ts"), import("./jsonTabStore.ts")]);
      return createAccountWorkspaceTabs(
        (scope) => new JsonTabStore(tabScopeDirectory(root, scope)),
        resolveScope,
        async (workspaceId, route) => {
          const workItemId = workItemIdForTabRoute(route);
          // Looked up at each check, so a provider that arrives later counts. Until then, and for
          // routes without a work item, the tab may be shown.
          const isAvailable = host.find(workItemAvailability);
          return workItemId === undefined || !isAvailable || isAvailable(workspaceId, workItemId);
        },
      );
    });
    host.services.tabs = service;
    host.preloads.push(() => service.load());
  },
};
