/*
 * Loads a workspace's saved tabs and settles what shows first. The saved tabs are first brought in
 * line with role and language, then the earlier tab is activated if it is to be restored, then the
 * links are opened in order. Each command's answer is the snapshot that the next step works on,
 * and the store adopts only the last, so no state in between reaches the screen.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  canViewWorkspaceTaskMonitor,
  DEFAULT_ROUTE,
  HOME_ROUTE,
  isLocalWorkbenchRoute,
  isProductHomeRoute,
  routePath,
  WORKSPACE_TASK_MONITOR_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import type { TabCommand, WorkspaceTab, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { deepLinkMessage, desktopTargetForDeepLink } from "./deepLinks.ts";
import { activeTabOf } from "./intents.ts";
import { createTabId, type TabStore } from "./tabStore.ts";

/**
 * Accepts the bare code and the same code wrapped by a failed remote call. `\1` requires the
 * closing quote to equal the opening one, and the anchors rule out longer messages that merely
 * contain the code.
 */
const TAB_LIMIT_REACHED = /^(?:Error invoking remote method (["'])tabs:apply\1: Error: )?TAB_LIMIT_REACHED$/;

export const shouldRestoreReloadedTab = (
  navigationType: string | undefined,
  state: WorkspaceTabsSnapshot,
): boolean => navigationType === "reload" && activeTabOf(state) !== undefined;

/** A full tab row must not keep the restored page from opening. */
export async function applyStartupTabCommand(
  state: WorkspaceTabsSnapshot,
  command: TabCommand,
  apply: (workspaceId: string, command: TabCommand) => Promise<WorkspaceTabsSnapshot>,
): Promise<WorkspaceTabsSnapshot> {
  try {
    // The `await` is needed: a promise returned without it would reject outside this `try`, and
    // the `catch` would not see it.
    return await apply(state.workspaceId, command);
  } catch (failure) {
    const isFull = failure instanceof Error && TAB_LIMIT_REACHED.test(failure.message);
    // Only an add may fail this way, and only while an active tab is left to show; the tabs then
    // stay as they were.
    if (command.kind === "add" && isFull && activeTabOf(state)) return state;
    throw failure;
  }
}

/** Brings a saved tab in line with the current role and language. */
function updateCommand(
  { id: tabId, route, title }: WorkspaceTab,
  role: string,
  store: TabStore,
): TabCommand | undefined {
  const path = routePath(route);
  const isMonitor = path === WORKSPACE_TASK_MONITOR_ROUTE.route;
  const canMonitor = canViewWorkspaceTaskMonitor(role);
  // A saved `/issues` tab goes to the monitor for a role that may view it and to the default route
  // for others. A monitor tab moves only when the role may not view it.
  if (path === "/issues" || (isMonitor && !canMonitor)) {
    const target = (canMonitor ? WORKSPACE_TASK_MONITOR_ROUTE : DEFAULT_ROUTE).route;
    return { kind: "navigate", tabId, route: target, title: store.titleOf(target) };
  }
  const label = store.titleOf(route);
  // Other titles are kept, as they may say more than the route's label does. A title that is
  // merely the route gives way to the label.
  const takesLabel = isMonitor || path === DEFAULT_ROUTE.route || title === route;
  return takesLabel && label !== title ? { kind: "rename", tabId, title: label } : undefined;
}

export interface StartupOptions {
  readonly load: () => Promise<WorkspaceTabsSnapshot>;
  readonly role: string;
  /** Entity links that arrived before the workspace was open. */
  readonly links: readonly DeepLink[];
  /** "reload" for the first load after the page was reloaded. */
  readonly navigationType: string | undefined;
  /** What the window showed when it last left this workspace. */
  readonly returnRoute: string | undefined;
  /** Called just before the tabs are shown. */
  readonly onLoaded: () => void;
}

/** Loads a workspace's tabs and decides what shows first: the links, the restored tab or home. */
export async function loadWorkspaceTabs(store: TabStore, options: StartupOptions): Promise<void> {
  const { role, links, returnRoute } = options;
  const { translate } = store.ports;
  // Checked for each command, since the window can move on while an earlier one is under way. The
  // rejection ends the load, and the outer `catch` then stays silent.
  const send = (command: TabCommand) =>
    store.isCurrent() ? store.ports.send(command) : Promise.reject(new Error("WORKBENCH_OWNER_SCOPE_DENIED"));

  store.change({ loadFailed: false, message: translate("desktop.shell.loading") });
  try {
    const loaded = await options.load();
    // The earlier route counts only if a loaded tab still has exactly that route.
    const returns =
      returnRoute !== undefined &&
      !isProductHomeRoute(returnRoute) &&
      loaded.tabs.some(({ route }) => route === returnRoute);
    const restores = returns || shouldRestoreReloadedTab(options.navigationType, loaded);

    let snapshot = loaded;
    for (const tab of loaded.tabs) {
      const command = updateCommand(tab, role, store);
      if (command) snapshot = await send(command);
    }
    // Searched again by route, because the updates above may have moved that tab elsewhere. The
    // tab that was active on loading is the fallback, even if an update has made the host activate
    // another.
    const restoredId = snapshot.tabs.find(({ route }) => route === returnRoute)?.id ?? loaded.activeTabId;
    if (restores && restoredId !== null && restoredId !== snapshot.activeTabId) {
      snapshot = await send({ kind: "activate", tabId: restoredId });
    }

    let lastOpened: DeepLink | undefined;
    for (const link of links) {
      const route = desktopTargetForDeepLink(link)?.route;
      if (route === undefined) continue;
      // Searches the snapshot that the previous link left, so two links to one route add a tab and
      // then activate it.
      const open = snapshot.tabs.find((tab) => tab.route === route);
      const command: TabCommand = open
        ? { kind: "activate", tabId: open.id }
        : { kind: "add", tab: { id: createTabId(), route, title: store.titleOf(route) } };
      try {
        snapshot = await applyStartupTabCommand(snapshot, command, (_, each) => send(each));
        lastOpened = link;
      } catch (failure) {
        // A link to a deleted work item would otherwise fail every retry, and the workspace with it.
        if (!failureText(failure).includes("WORK_ITEM_UNAVAILABLE")) throw failure;
        store.refuse("desktop.shell.deepLink.unavailable");
      }
    }
    if (!store.isCurrent() || snapshot.workspaceId !== store.ports.workspaceId) return;

    const showsHome = !lastOpened && !restores;
    const active = activeTabOf(snapshot);
    // Home will cover the active tab, so that tab is remembered as the way back from the
    // workbench, unless it is the workbench itself.
    if (showsHome && !isLocalWorkbenchRoute(active?.route)) store.returnTabId = active?.id;
    options.onLoaded();
    store.adopt(snapshot, {
      homeRoute: showsHome ? HOME_ROUTE : undefined,
      message: lastOpened ? deepLinkMessage(lastOpened, translate) : translate("desktop.shell.ready"),
    });
  } catch {
    if (store.isCurrent()) store.change({ loadFailed: true, message: translate("desktop.shell.loadFailed") });
  }
}
