import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { WorkspaceTabs, type TabSnapshotStore } from "./workspaceTabs.ts";

export interface AccountWorkspaceTabs {
  load(workspaceId: string): Promise<WorkspaceTabsSnapshot>;
  apply(workspaceId: string, command: TabCommand): Promise<WorkspaceTabsSnapshot>;
}

type RouteCheck = (workspaceId: string, route: string) => Promise<boolean>;

export function workItemIdForTabRoute(route: string): string | undefined {
  const { pathname, searchParams } = parseRoute(route);
  if (pathname === "/inbox") return searchParams.get("workItem") ?? undefined;
  const id = /^\/issues\/([^/]+)\/?$/.exec(pathname)?.[1];
  // That route opens the create dialog.
  return id === "new" ? undefined : id;
}

/** The stored value without the tabs whose route may no longer be shown. It is validated afterwards. */
async function withoutRefusedTabs(
  stored: unknown,
  canShow: (route: string) => Promise<boolean>,
  leavingTabId?: string,
) {
  if (!isRecord(stored)) return stored;
  const { tabs, history, activeTabId } = stored;
  if (!Array.isArray(tabs) || !Array.isArray(history)) return stored;
  const fieldOf = (entry: unknown, key: string) => (isRecord(entry) ? entry[key] : undefined);
  const routeOf = (entry: unknown) => fieldOf(entry, "route");
  const routes = [...new Set([...tabs, ...history].map(routeOf).filter(isString))];
  const allowed = await Promise.all(routes.map(canShow));
  const refused = new Set<unknown>(routes.filter((_, index) => !allowed[index]));
  if (refused.size === 0) return stored;
  const isKept = (entry: unknown) =>
    !refused.has(routeOf(entry)) || (leavingTabId !== undefined && fieldOf(entry, "id") === leavingTabId);
  const ids = tabs.filter(isKept).map((tab) => fieldOf(tab, "id"));
  return {
    ...stored,
    tabs: tabs.filter(isKept),
    history: history.filter(isKept),
    activeTabId: ids.includes(activeTabId) ? activeTabId : (ids[0] ?? null),
  };
}

/** One store per account. The account is resolved again after every wait and before every write. */
export function createAccountWorkspaceTabs(
  openStore: (scope: string) => TabSnapshotStore,
  resolveScope: (workspaceId: string) => Promise<string>,
  canShowRoute: RouteCheck = () => Promise.resolve(true),
): AccountWorkspaceTabs {
  const tabsByScope = new Map<string, WorkspaceTabs>();

  async function verifyScope(workspaceId: string, scope: string): Promise<void> {
    if ((await resolveScope(workspaceId)) !== scope) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  }

  function guardedStore(scope: string): TabSnapshotStore {
    const store = openStore(scope);
    return {
      async load(workspaceId, leavingTabId) {
        const stored = await store.load(workspaceId);
        const shown = await withoutRefusedTabs(
          stored,
          (route) => canShowRoute(workspaceId, route),
          leavingTabId,
        );
        await verifyScope(workspaceId, scope);
        return shown;
      },
      async save(snapshot) {
        await verifyScope(snapshot.workspaceId, scope);
        await store.save(snapshot);
      },
      moveAside: (workspaceId) => store.moveAside(workspaceId),
    };
  }

  function tabsOf(scope: string): WorkspaceTabs {
    const tabs = tabsByScope.get(scope) ?? new WorkspaceTabs(guardedStore(scope));
    tabsByScope.set(scope, tabs);
    return tabs;
  }

  return {
    load: async (workspaceId) => tabsOf(await resolveScope(workspaceId)).load(workspaceId),
    async apply(workspaceId, command) {
      const scope = await resolveScope(workspaceId);
      const route =
        command.kind === "add" ? command.tab.route : command.kind === "navigate" ? command.route : undefined;
      if (route !== undefined && !(await canShowRoute(workspaceId, route)))
        throw new Error("WORK_ITEM_UNAVAILABLE");
      await verifyScope(workspaceId, scope);
      return tabsOf(scope).apply(workspaceId, command);
    },
  };
}
