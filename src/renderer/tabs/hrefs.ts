import { executionReturnTabId } from "@corvane/client-sdk/navigation/returnRoutes.ts";
import {
  canonicalSettingsRoute,
  canViewWorkspaceTaskMonitor,
  DEFAULT_ROUTE,
  parseRoute,
  WORKSPACE_TASK_MONITOR_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";
import { productTabsAfterWorkItemDeletion } from "./intents.ts";
import { shownTab, type TabStore } from "./tabStore.ts";

/** The route that this role gets when it requests `route`. */
export function routeForRole(route: string, role: string): string {
  const { pathname, search, hash } = parseRoute(route);
  const isMonitor = pathname === "/issues" || pathname === WORKSPACE_TASK_MONITOR_ROUTE.route;
  if (isMonitor && canViewWorkspaceTaskMonitor(role))
    return WORKSPACE_TASK_MONITOR_ROUTE.route + search + hash;
  return isMonitor || pathname === "/" ? DEFAULT_ROUTE.route : canonicalSettingsRoute(route);
}

/** Behind what is on screen, which the user may have changed meanwhile. */
async function unpinAndClose(store: TabStore, tabId: string): Promise<boolean> {
  const isPinned = store.find(tabId)?.pinned;
  if (isPinned && !(await store.apply({ kind: "pin", tabId, pinned: false }, store.shown))) return false;
  return (await store.apply({ kind: "close", tabId }, store.shown)) !== undefined;
}

async function ensureShown(store: TabStore, tabId: string): Promise<boolean> {
  return (
    shownTab(store.state())?.id === tabId || (await store.apply({ kind: "activate", tabId })) !== undefined
  );
}

/** Closes a run page that links back to the tab that opened it. False when `route` is no such link. */
export async function returnFromRun(store: TabStore, route: string, slug: string): Promise<boolean> {
  const runTabId = store.snapshot?.activeTabId;
  const tabId = runTabId && executionReturnTabId(store.snapshot?.tabs ?? [], runTabId, route, slug);
  if (!runTabId || !tabId) return false;
  if (await ensureShown(store, tabId)) await unpinAndClose(store, runTabId);
  return true;
}

/** Closes the tabs of the work item that `route` reports as deleted. False when there are none. */
export async function closeDeletedWorkItemTabs(store: TabStore, route: string): Promise<boolean> {
  const { tabs = [], activeTabId = null } = store.snapshot ?? {};
  const after = productTabsAfterWorkItemDeletion(tabs, activeTabId, route);
  if (!after) return false;
  const isShown = after.activeTabId ? ensureShown(store, after.activeTabId) : store.addTab(route);
  if (!(await isShown)) return true;
  for (const tab of tabs) if (!after.tabs.includes(tab) && !(await unpinAndClose(store, tab.id))) break;
  return true;
}
