/** Which tab a navigation reuses, changes or adds. These functions only decide; `navigation.ts` acts. */
import {
  isDocumentTabRoute,
  isKnowledgeCenterRoute,
  knowledgeDocumentTabKey,
} from "@corvane/client-sdk/navigation/knowledgeRoutes.ts";
import {
  DEFAULT_ROUTE,
  isCollaborationRoute,
  isLocalWorkbenchRoute,
  isProductHomeRoute,
  isUnder,
  primaryDestinationOf,
  routeParameter,
  routePath,
  WORKBENCH_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";
import type { WorkspaceTab, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";

type Tabs = readonly WorkspaceTab[];
type TabState = Pick<WorkspaceTabsSnapshot, "tabs" | "activeTabId">;

/**
 * `home` needs no id because the home canvas has no stored tab. `activate` shows a tab as it was
 * left, while `navigate` gives the named tab the requested route.
 */
export type NavigationIntent =
  | { readonly kind: "unchanged" | "home" | "add" }
  | { readonly kind: "activate" | "navigate"; readonly tabId: string };

export type ExitIntent =
  | { readonly kind: "back" | "default" }
  | { readonly kind: "activate"; readonly tabId: string }
  | { readonly kind: "close-and-activate"; readonly tabId: string; readonly returnTabId: string };

const UNCHANGED = { kind: "unchanged" } as const;
/**
 * Compared by path alone, so `/settings?tab=profile` and `/settings?tab=general` count as one
 * destination.
 */
const SINGLE_TAB_PATHS = ["/home", "/settings", "/feedback"];

export const activeTabOf = (state: TabState | undefined): WorkspaceTab | undefined =>
  state?.tabs.find(({ id }) => id === state.activeTabId);

const activateOrAdd = (tab: WorkspaceTab | undefined): NavigationIntent =>
  tab ? { kind: "activate", tabId: tab.id } : { kind: "add" };

/**
 * Sorts a copy, so the caller's order survives; gives undefined for an empty list.
 */
const mostRecent = (tabs: Tabs): WorkspaceTab | undefined =>
  tabs.toSorted((a, b) => b.visitedAt - a.visitedAt)[0];

/** Each destination keeps its own tabs: a running workbench is never turned into settings. */
export function desktopPrimaryNavigationIntent(state: TabState | undefined, route: string): NavigationIntent {
  if (!state) return UNCHANGED;
  if (isProductHomeRoute(route)) return { kind: "home" };
  const path = routePath(route);
  // Workbench routes match one another whatever their session. Other routes need the exact string,
  // query included, unless their path is limited to a single tab.
  const match = state.tabs.find((tab) => {
    if (isLocalWorkbenchRoute(route)) return isLocalWorkbenchRoute(tab.route);
    return SINGLE_TAB_PATHS.includes(path) ? routePath(tab.route) === path : tab.route === route;
  });
  return match && match.id === state.activeTabId ? UNCHANGED : activateOrAdd(match);
}

/**
 * The primary rule ignores the query of a settings route, so a named section needs more than
 * showing the tab. With `/settings?tab=profile` open and `/settings?tab=general` requested,
 * `activate` or `unchanged` becomes `navigate` on that same tab.
 */
export function desktopHomeNavigationIntent(state: TabState | undefined, route: string): NavigationIntent {
  const intent = desktopPrimaryNavigationIntent(state, route);
  if (routePath(route) !== "/settings" || routeParameter(route, "tab") === undefined) return intent;
  const reusedId =
    intent.kind === "activate" ? intent.tabId : intent.kind === "unchanged" && state?.activeTabId;
  const reused = state?.tabs.find(({ id }) => id === reusedId);
  return reused && reused.route !== route ? { kind: "navigate", tabId: reused.id } : intent;
}

export function desktopTabNavigationIntent(state: TabState | undefined, route: string): NavigationIntent {
  if (!state) return UNCHANGED;
  if (isProductHomeRoute(route)) return { kind: "home" };
  const active = activeTabOf(state);
  if (!active || active.route === route) return UNCHANGED;
  // Comes before the in-place rule below, which would otherwise replace an open list with a
  // document, or a document with a list.
  const knowledgeIntent = knowledgeTabNavigationIntent(state.tabs, active.id, route);
  if (knowledgeIntent) return knowledgeIntent;
  const paths = [routePath(active.route), routePath(route)];
  const staysOnPage = paths[0] === paths[1] || paths.every((path) => isUnder(path, "/orchestrations"));
  // A pinned `/projects` tab takes `/projects?q=1` in place but leaves `/agents` to another tab,
  // existing or new.
  if (active.pinned && !staysOnPage) return activateOrAdd(state.tabs.find((tab) => tab.route === route));
  return { kind: "navigate", tabId: active.id };
}

export function desktopInfiniteModeNavigationIntent(state: TabState | undefined): NavigationIntent {
  if (!state || isLocalWorkbenchRoute(activeTabOf(state)?.route)) return UNCHANGED;
  const open = state.tabs.find(({ route }) => isLocalWorkbenchRoute(route));
  // With no workbench open, the ordinary rules decide: an active, unpinned `/skills` tab becomes
  // the workbench, while a pinned one stays as it is and a tab is added.
  return open ? activateOrAdd(open) : desktopTabNavigationIntent(state, WORKBENCH_ROUTE);
}

/**
 * Tried in order: the tab to return to, the active tab's previous route, the most recently visited
 * other eligible tab, and the default route.
 */
export function desktopInfiniteModeExitIntent(
  state: TabState | undefined,
  returnTabId: string | undefined,
  activeTabBackRoute: string | undefined,
  destination: "previous" | "my-work" = "previous",
): ExitIntent {
  const isEligible = (route: string) =>
    destination === "my-work" ? route === DEFAULT_ROUTE.route : isCollaborationRoute(route);
  const eligible = state?.tabs.filter(({ route }) => isEligible(route)) ?? [];
  const previous = eligible.find(({ id }) => id === returnTabId);
  if (!previous && activeTabBackRoute !== undefined && isEligible(activeTabBackRoute))
    return { kind: "back" };
  const active = activeTabOf(state);
  const target = previous ?? mostRecent(eligible.filter((tab) => tab !== active));
  if (!target) return { kind: "default" };
  // An unpinned workbench closes on the way out; a pinned one stays open and the target is merely
  // activated.
  return active && isLocalWorkbenchRoute(active.route) && !active.pinned
    ? { kind: "close-and-activate", tabId: active.id, returnTabId: target.id }
    : { kind: "activate", tabId: target.id };
}

export function desktopCollaborationReturnRoute(state: TabState | undefined, role: string): string {
  const candidates =
    state?.tabs.filter(({ route }) => primaryDestinationOf(route, role) === "collaboration") ?? [];
  const tab = candidates.find(({ id }) => id === state?.activeTabId) ?? mostRecent(candidates);
  return tab?.route ?? DEFAULT_ROUTE.route;
}

/** Documents get tabs of their own. Undefined when this rule has no say. */
export function knowledgeTabNavigationIntent(
  tabs: Tabs,
  activeTabId: string | null,
  route: string,
  standalone = false,
): NavigationIntent | undefined {
  const active = activeTabOf({ tabs, activeTabId });
  const toDocument = isDocumentTabRoute(route);
  const fromDocument = active !== undefined && isDocumentTabRoute(active.route);
  // Without `standalone`, the rule speaks when exactly one side is a document; between two
  // documents or two other pages it leaves the choice to the caller. With it, the target alone
  // counts, and it must be a document.
  if (standalone ? !toDocument : toDocument === fromDocument) return undefined;
  const key = knowledgeDocumentTabKey(route);
  const matches = (tab: WorkspaceTab) =>
    key ? knowledgeDocumentTabKey(tab.route) === key : tab.route === route;
  // Several tabs may match; preferring the active one avoids a needless switch.
  const match = active && matches(active) ? active : tabs.find(matches);
  if (match || toDocument || !isKnowledgeCenterRoute(route)) return activateOrAdd(match);
  // Leaving a document for a list reuses an unpinned list tab: with `/knowledge` open beside an
  // active `/knowledge/documents/1`, a request for `/knowledge/search` changes the first tab and
  // keeps the document. The prefix test stops a route under `/knowledge` from taking over a tab
  // that is outside it, and the reverse.
  const list = tabs.find(
    (tab) =>
      !tab.pinned &&
      isKnowledgeCenterRoute(tab.route) &&
      !isDocumentTabRoute(tab.route) &&
      tab.route.startsWith("/knowledge") === route.startsWith("/knowledge"),
  );
  return list ? { kind: "navigate", tabId: list.id } : { kind: "add" };
}

/** The tab that takes a document's new route: its own, unless that has moved on meanwhile. */
export const knowledgeDocumentReplacementIntent = (
  tabs: Tabs,
  tabId: string,
  previousRoute: string,
  route: string,
): WorkspaceTab | undefined =>
  tabs.find((tab) => tab.id === tabId && tab.route === previousRoute && route !== previousRoute);

const KNOWLEDGE_MENU_PATHS = [
  "/knowledge",
  "/knowledge/personal",
  "/knowledge/search",
  "/knowledge/libraries",
];
/** With one of these parameters a tab shows a single record, and keeps it. */
const DETAIL_PARAMETERS: Readonly<Record<string, readonly string[]>> = {
  "/meetings": ["meeting"],
  "/orchestrations": ["runId", "templateId"],
};

export function productWorkspaceMenuTab(
  tabs: Tabs,
  activeTabId: string | null,
  entryRoute: string,
): WorkspaceTab | undefined {
  const family = entryRoute === "/knowledge" ? KNOWLEDGE_MENU_PATHS : [entryRoute];
  const candidates = tabs.filter(
    ({ route }) =>
      family.includes(route.replace(/[?#].*/s, "")) &&
      !DETAIL_PARAMETERS[entryRoute]?.some((name) => routeParameter(route, name) !== undefined),
  );
  const active = candidates.find(({ id }) => id === activeTabId);
  // An exact match on the active tab wins over an equal tab earlier in the list. After that come
  // other exact matches, the active tab on a related route, and the latest visited candidate.
  if (active?.route === entryRoute) return active;
  return candidates.find(({ route }) => route === entryRoute) ?? active ?? mostRecent(candidates);
}

/** What remains when `route` reports a deleted work item; undefined when no tab shows it. */
export function productTabsAfterWorkItemDeletion(
  tabs: Tabs,
  activeTabId: string | null,
  route: string,
): TabState | undefined {
  const deleted = routeParameter(route, "deleted");
  if (!deleted) return undefined;
  // For `/inbox?deleted=1` this drops the tabs whose path is `/issues/1`, pinned ones included.
  const remaining = tabs.filter((tab) => routePath(tab.route) !== `/issues/${encodeURIComponent(deleted)}`);
  if (remaining.length === tabs.length) return undefined;
  // When the active tab goes, an inbox tab without a selected work item takes its place; a null id
  // makes closeDeletedWorkItemTabs add a tab for `route`.
  const active =
    remaining.find(({ id }) => id === activeTabId) ??
    remaining.find(
      (tab) => routePath(tab.route) === "/inbox" && routeParameter(tab.route, "workItem") === undefined,
    );
  return { tabs: remaining, activeTabId: active?.id ?? null };
}
