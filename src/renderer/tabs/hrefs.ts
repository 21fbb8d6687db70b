import { executionReturnTabId } from "@corvane/client-sdk/navigation/returnRoutes.ts";
import {
  canonicalSettingsRoute,
  canViewWorkspaceTaskMonitor,
  DEFAULT_ROUTE,
  parseRoute,
  WORKSPACE_TASK_MONITOR_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";
import { productTabsAfterWorkItemDeletion } from "./intents.ts";
import type { TabStore } from "./tabStore.ts";

/** The route that this role gets when it requests `route`. */
export function routeForRole(route: string, role: string): string {
  const { pathname, search, hash } = parseRoute(route);
  const isMonitor = pathname === "/issues" || pathname === WORKSPACE_TASK_MONITOR_ROUTE.route;
  if (isMonitor && canViewWorkspaceTaskMonitor(role))
    return WORKSPACE_TASK_MONITOR_ROUTE.route + search + hash;
  return isMonitor || pathname === "/" ? DEFAULT_ROUTE.route : canonicalSettingsRoute(route);
}

async function unpinAndClose(store: TabStore, tabId: string): Promise<boolean> {
  if (store.find(tabId)?.pinned && !(await store.apply({ kind: "pin", tabId, pinned: false }))) return false;
  return (await store.apply({ kind: "close", tabId })) !== undefined;
}

/** Unpinning activates the unpinned tab, so the tab to show is activated again afterwards. */
async function ensureActive(store: TabStore, tabId: string): Promise<boolean> {
  return (
    store.snapshot?.activeTabId === tabId || (await store.apply({ kind: "activate", tabId })) !== undefined
  );
}

/** Closes a run page that links back to the tab that opened it. False when `route` is no such link. */
export async function returnFromRun(store: TabStore, route: string, slug: string): Promise<boolean> {
  const runTabId = store.snapshot?.activeTabId;
  const tabId = runTabId && executionReturnTabId(store.snapshot?.tabs ?? [], runTabId, route, slug);
  if (!runTabId || !tabId) return false;
  if ((await ensureActive(store, tabId)) && (await unpinAndClose(store, runTabId)))
    await ensureActive(store, tabId);
  return true;
}

/** Closes the tabs of the work item that `route` reports as deleted. False when there are none. */
export async function closeDeletedWorkItemTabs(store: TabStore, route: string): Promise<boolean> {
  const { tabs = [], activeTabId = null } = store.snapshot ?? {};
  const after = productTabsAfterWorkItemDeletion(tabs, activeTabId, route);
  if (!after) return false;
  if (after.activeTabId && !(await ensureActive(store, after.activeTabId))) return true;
  const deleted = tabs.filter((tab) => !after.tabs.includes(tab));
  for (const tab of deleted) {
    const isLastTab = after.tabs.length === 0 && tab === deleted.at(-1);
    if (isLastTab && !(await store.addTab(route))) return true;
    if (!(await unpinAndClose(store, tab.id))) return true;
  }
  if (after.activeTabId) await ensureActive(store, after.activeTabId);
  else if (after.tabs.length > 0) await store.addTab(route);
  return true;
}
