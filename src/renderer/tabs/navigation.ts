/*
 * Turns hrefs, routes and clicks into changes of one workspace's tabs: showing home, switching to
 * an open tab, changing a tab's route or adding a tab. Intent functions mostly make that choice
 * from the current snapshot, and the store carries it out. `store.activateTab` shows a tab at once
 * and saves later, while `store.apply` waits for the host and resolves to undefined when nothing
 * came of it. The functions share the tab creations in flight, the time of the last primary switch
 * and the control that opened the latest preview.
 */
import {
  attachmentPreviewWithReturnPath,
  attachmentReturnTabId,
  executionTabWithSource,
  isAttachmentPreviewRoute,
} from "@corvane/client-sdk/navigation/returnRoutes.ts";
import {
  DEFAULT_ROUTE,
  desktopWorkspaceRoute,
  hrefWorkspaceSlug,
  isLocalWorkbenchRoute,
  isProductHomeRoute,
  parseRoute,
  routeParameter,
  routePath,
  withRouteParameters,
  WORKBENCH_ROUTE,
  workspaceHref,
  type PrimaryDestination,
} from "@corvane/client-sdk/navigation/routes.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import type { ScreenCapability } from "@corvane/product-ui/models/records.ts";
import { withModelReferenceReturn } from "@corvane/product-ui/models/usage/referenceReturn.ts";
import { focusOpenedPage } from "@corvane/product-ui/shell/focusPage.ts";
import type { SignedInWorkspace } from "../../shared/identity/authState.ts";
import { closeDeletedWorkItemTabs, returnFromRun, routeForRole } from "./hrefs.ts";
import {
  activeTabOf,
  desktopCollaborationReturnRoute,
  desktopHomeNavigationIntent,
  desktopInfiniteModeExitIntent,
  desktopPrimaryNavigationIntent,
  desktopTabNavigationIntent,
  knowledgeTabNavigationIntent,
  productWorkspaceMenuTab,
} from "./intents.ts";
import { createPrimaryNavigationCreations } from "./persistence.ts";
import { createTabId, shownHomeRoute, shownRoute, shownTab, type TabStore } from "./tabStore.ts";

/**
 * Measured from the switch before it, not from the first of the burst: clicks at 0, 200 and 600 ms
 * give false, true and false.
 */
const SWITCH_BURST_MS = 320;
const WORKBENCH_EXIT_MS = 700;

export const desktopTransitionDelay = (milliseconds: number): Promise<void> =>
  new Promise((resolve) => setTimeout(resolve, milliseconds));

/**
 * Functions rather than values, so that each navigation reads the slug, role and workspace list as
 * they are at that moment.
 */
export interface NavigationPorts {
  readonly workspace: () => Pick<SignedInWorkspace, "id" | "slug" | "role">;
  readonly workspaces: () => readonly Pick<SignedInWorkspace, "id" | "slug">[];
  readonly selectWorkspace: (workspaceId: string) => Promise<void>;
  readonly openWorkspaceOverlay: (mode: "select" | "create") => void;
  /** "my-work" while the first-run guide hands over from the workbench. */
  readonly workbenchExitDestination: () => "previous" | "my-work";
}

/**
 * An element that is not rendered has no client rects, so a preview that stays mounted in a hidden
 * page does not count.
 */
const isAttachmentPreviewVisible = () =>
  [...document.querySelectorAll('[data-slot="task-attachment-preview"]')].some(
    (element) => element.getClientRects().length > 0,
  );

/** Every way to go somewhere in one workspace. A title may be left out: the route's label is used. */
export function createTabNavigation(store: TabStore, ports: NavigationPorts) {
  const creations = createPrimaryNavigationCreations();
  const pendingMenuRoutes = new Set<string>();
  let lastPrimaryNavigation = -Infinity;
  /** The control that has opened the latest preview of a file. */
  let previewOpener: HTMLElement | null = null;

  const toRoute = (href: string) => desktopWorkspaceRoute(href, ports.workspace().slug);
  // Unlike `store.activateTab`, this shows the tab only after the host has answered. False covers
  // a command that was declined, failed or came too late.
  const activate = async (tabId: string) => (await store.apply({ kind: "activate", tabId })) !== undefined;

  // With the route unchanged, the higher visit count is the only sign to the page that it was
  // asked for again.
  function revisit(tabId: string, route: string): void {
    if (store.find(tabId)?.route === route) store.revisit(tabId);
  }

  // Home is a layer over the tabs, so the host gets no command. The revision has to grow first: a
  // command still in flight then updates the tabs when it returns, but no longer clears
  // `homeRoute`.
  function showHome(route: string): void {
    store.beginNavigation();
    store.change({ homeRoute: route });
  }

  /** Shows a route in the active tab, or where pinning and document tabs send it instead. */
  async function navigateActiveTab(route: string, title?: string): Promise<boolean> {
    const onHome = shownHomeRoute(store.state()) !== undefined;
    const intent = (onHome ? desktopHomeNavigationIntent : desktopTabNavigationIntent)(store.snapshot, route);
    // One workbench tab serves every session, so from home it has to be told which one is meant.
    const workbench = store.snapshot?.tabs.find((tab) => isLocalWorkbenchRoute(tab.route));
    // With the workbench tab on one session and home on screen, a request for another session
    // changes that tab's route. The bare workbench route, or the route the tab has already, is
    // left to the intent below.
    if (
      onHome &&
      workbench &&
      isLocalWorkbenchRoute(route) &&
      ![WORKBENCH_ROUTE, workbench.route].includes(route)
    ) {
      return store.navigateTab(workbench.id, route, title);
    }
    switch (intent.kind) {
      case "home":
        showHome(route);
        return true;
      // No command is needed: clearing `homeRoute` uncovers the active tab if home was in front of
      // it.
      case "unchanged":
        store.change({ homeRoute: undefined });
        revisit(store.snapshot?.activeTabId ?? "", route);
        return true;
      case "activate":
        revisit(intent.tabId, route);
        return activate(intent.tabId);
      case "add":
        return (await store.addTab(route, title)) !== undefined;
      case "navigate":
        return store.navigateTab(intent.tabId, route, title);
    }
  }

  /** Switches to the tab that a destination already has, at once, or gives it one. */
  async function navigatePrimaryRoute(route: string, title?: string): Promise<void> {
    const { snapshot } = store;
    if (!snapshot) return;
    const now = performance.now();
    store.change({ switchBurst: now - lastPrimaryNavigation < SWITCH_BURST_MS });
    lastPrimaryNavigation = now;

    const intent = desktopPrimaryNavigationIntent(snapshot, route);
    if (intent.kind === "home") return showHome(route);
    if (intent.kind !== "add")
      return store.activateTab("tabId" in intent ? intent.tabId : (snapshot.activeTabId ?? ""));
    // A repeated click that shares a creation sends no command of its own, so this call is what
    // lets it overtake the navigations begun since the first click.
    store.beginNavigation();
    // The key leaves out the query, and all workbench routes share one. Two quick clicks on a path
    // with different queries therefore wait for one tab, which gets the first click's route.
    const creation = creations.request(
      isLocalWorkbenchRoute(route) ? WORKBENCH_ROUTE : routePath(route),
      () => {
        // The id is chosen before the host is asked, so that each click sharing the creation knows
        // which tab to show once it exists.
        const tabId = createTabId();
        return { tabId, promise: store.addTab(route, title, tabId) };
      },
    );
    // Read after the request, because `addTab` raises the revision too. A value taken before it
    // would make the add itself look like a later navigation.
    const { revision } = store;
    if (!(await creation.promise) || revision !== store.revision) return;
    // The first click's command does not show its tab once a later click has overtaken it.
    if (shownTab(store.state())?.id !== creation.tabId) store.activateTab(creation.tabId);
  }

  // Collaboration depends on the open tabs and the role, and the workbench has its own constant.
  // Any other destination's name doubles as its path.
  function openDestination(destination: PrimaryDestination): Promise<void> {
    if (destination === "workbench") return navigatePrimaryRoute(WORKBENCH_ROUTE);
    if (destination !== "collaboration") return navigatePrimaryRoute(`/${destination}`);
    return navigatePrimaryRoute(desktopCollaborationReturnRoute(store.snapshot, ports.workspace().role));
  }

  // Gives a route what it needs to lead back to the active tab; without an active tab, the route
  // stays as it is.
  function withSource(route: string): string {
    const source = activeTabOf(store.snapshot);
    if (!source) return route;
    const { slug } = ports.workspace();
    if (!isAttachmentPreviewRoute(route)) return executionTabWithSource(route, source, slug);
    // Has to be read while the control that was clicked still has the focus, so before any tab
    // changes. `returnFromAttachment` gives the focus back to it.
    previewOpener = document.activeElement as HTMLElement | null;
    const preview = attachmentPreviewWithReturnPath(route, slug, workspaceHref(slug, source.route));
    return withRouteParameters(preview, { returnTabId: source.id });
  }

  /** Takes an href or a route. */
  async function openNewTab(href: string, title?: string): Promise<void> {
    // The source is whichever tab is active now, so it is added before a switch below can make
    // another tab active.
    const route = withSource(toRoute(href));
    if (isProductHomeRoute(route)) return navigatePrimaryRoute(route, title);
    const { tabs = [], activeTabId = null } = store.snapshot ?? {};
    const intent = knowledgeTabNavigationIntent(tabs, activeTabId, route, true);
    if (intent?.kind === "activate") {
      const { tabId } = intent;
      store.activateTab(tabId);
      // A passage of the document, or its editor. Without either, the tab stays as it was left.
      const leadsInto = parseRoute(route).search !== "" || routePath(route).endsWith("/edit");
      if (leadsInto && store.find(tabId)?.route !== route) await store.navigateTab(tabId, route, title);
      else revisit(tabId, route);
      return;
    }

    const path = routePath(route);
    const samePath = tabs.filter((tab) => routePath(tab.route) === path);
    // With runs 1 and 2 of one orchestration open, a request for run 2 finds the second tab. A
    // request that names no run matches only a tab that names none either.
    const sameRun = samePath.find(
      (tab) => routeParameter(tab.route, "runId") === routeParameter(route, "runId"),
    );
    // One tab serves this path whatever the query. The command goes to `apply` directly, not
    // through `navigateTab`, so the previous route does not join the tab's back history.
    if (path === "/mcp-hub" && samePath[0]) {
      await store.apply({
        kind: "navigate",
        tabId: samePath[0].id,
        route,
        title: store.titleOf(route, title),
      });
    } else if (path.startsWith("/orchestrations/") && sameRun) {
      if (!(await activate(sameRun.id))) return;
      // `/orchestrations/42` splits into an empty part, `orchestrations` and `42`, so index 2
      // holds the id. The tab keeps its route, and the event announces the request once the switch
      // has succeeded.
      const detail = { orchestrationId: path.split("/")[2] };
      window.dispatchEvent(new CustomEvent("corvane-orchestration-reopen", { detail }));
    } else {
      await store.addTab(route, title);
    }
  }

  /** Follows a link: an href or a route. An href of another workspace switches to that workspace. */
  async function navigateProduct(href: string): Promise<void> {
    if (!store.isCurrent()) return;
    const path = routePath(href);
    if (path === "/workspaces/new") {
      return ports.openWorkspaceOverlay(routeParameter(href, "intent") === "create" ? "create" : "select");
    }
    const { id, slug, role } = ports.workspace();
    const targetSlug = hrefWorkspaceSlug(href);
    const target = ports.workspaces().find((workspace) => workspace.slug === targetSlug);
    // A slug that is not among the listed workspaces finds no target, and the href is then treated
    // as one of the current workspace.
    if (target && target.id !== id && targetSlug !== slug) return ports.selectWorkspace(target.id);
    const route = routeForRole(toRoute(href), role);
    // The role's route is settled first, so both helpers judge the route that would really open.
    // The second runs only if the first did not deal with it, and a tab is navigated only if
    // neither did.
    if ((await returnFromRun(store, route, slug)) || (await closeDeletedWorkItemTabs(store, route))) return;
    await navigateActiveTab(route);
  }

  /** A sidebar entry: prefers a tab that already shows it. */
  async function navigateWorkspaceMenu(entryRoute: string): Promise<void> {
    const { snapshot } = store;
    const open = snapshot && productWorkspaceMenuTab(snapshot.tabs, snapshot.activeTabId, entryRoute);
    if (open) return store.activateTab(open.id);
    // The search above can't see a tab that is still being created, so a double click would
    // otherwise send the same navigation twice.
    if (pendingMenuRoutes.has(entryRoute)) return;
    pendingMenuRoutes.add(entryRoute);
    try {
      // A preview on screen keeps its tab: the entry gets a new one, where `navigateProduct` could
      // replace the route of the active tab.
      if (snapshot && isAttachmentPreviewVisible()) await store.addTab(entryRoute);
      else await navigateProduct(workspaceHref(ports.workspace().slug, entryRoute));
    } finally {
      // Runs after a failure too, or the entry would ignore every later click.
      pendingMenuRoutes.delete(entryRoute);
    }
  }

  /** Opens the model settings, which lead back to what is on screen now once a model is connected. */
  function openModelSettings(capability?: ScreenCapability): Promise<boolean> {
    const tab = settingsTabRoute("ai-models");
    const route = capability ? withRouteParameters(tab, { capability }) : tab;
    // Read before navigating, since afterwards the settings themselves are on screen. It is
    // undefined only until the tabs are loaded, and the settings then open without a way back.
    const origin = shownRoute(store.state());
    return navigateActiveTab(
      origin === undefined ? route : withModelReferenceReturn(ports.workspace().id, route, origin),
    );
  }

  /** Back to where a page was opened from, in the tab that still shows it. */
  function returnTo(route: string): Promise<boolean> {
    // Whole routes are compared, query included, so a tab whose filter has changed since is not
    // found and the active tab takes the route instead.
    const open = store.snapshot?.tabs.find((tab) => tab.route === route);
    return open ? activate(open.id) : navigateActiveTab(route);
  }

  // One command closes the tab and names the one to show, so no other tab appears in between. The
  // result is false too when the user keeps unsaved work.
  async function closeAndActivate(tabId: string, returnTabId: string): Promise<boolean> {
    return (await store.apply({ kind: "close", tabId }, { activeTabId: returnTabId })) !== undefined;
  }

  async function returnFromAttachment(previewTabId: string, href: string): Promise<void> {
    const preview = activeTabOf(store.snapshot);
    if (preview?.id !== previewTabId) return;
    // A pinned tab is not closed, so the whole return is refused instead of leaving the preview
    // behind.
    if (preview.pinned) return store.refuse("desktop.shell.unpinBeforeClose");
    const route = toRoute(href);
    const returnTabId = attachmentReturnTabId(store.snapshot?.tabs ?? [], previewTabId, route);
    // Without an open tab to return to, the route is added first and the preview closes only if
    // that worked, so a failed add leaves the user where they were. Passing `store.shown` then
    // keeps in view what the add brought up.
    if (returnTabId) {
      await closeAndActivate(previewTabId, returnTabId);
      previewOpener?.focus({ preventScroll: true });
    } else if (await store.addTab(route))
      await store.apply({ kind: "close", tabId: previewTabId }, store.shown);
  }

  /** Shows a route of the workbench in the tab that it has. */
  async function openInWorkbench(route: string): Promise<boolean> {
    const active = activeTabOf(store.snapshot);
    // A move from one session to another starts in the workbench tab and must not overwrite this,
    // or leaving would lead back into the workbench.
    if (active && !isLocalWorkbenchRoute(active.route)) store.returnTabId = active.id;
    const workbench = store.snapshot?.tabs.find((tab) => isLocalWorkbenchRoute(tab.route));
    if (!workbench) return navigateActiveTab(route);
    if (workbench.route !== route) return store.navigateTab(workbench.id, route);
    revisit(workbench.id, route);
    return activate(workbench.id);
  }

  // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
  const navigateWorkbenchSession = (sessionId: string): Promise<boolean> =>
    openInWorkbench(`${WORKBENCH_ROUTE}/${encodeURIComponent(sessionId)}`);

  function openRecordingDetail(meetingId: string): void {
    const route = `/meetings?meeting=${encodeURIComponent(meetingId)}`;
    const open = store.snapshot?.tabs.find((tab) => tab.route === route);
    // A tab with this very recording wins, then a meetings page on screen is reused. A meetings
    // tab behind the home canvas is not on screen, so the recording goes through `openNewTab` in
    // that case.
    if (open) store.activateTab(open.id);
    else if (routePath(shownTab(store.state())?.route ?? "") === "/meetings") void navigateActiveTab(route);
    else void openNewTab(route);
  }

  function leaveWorkbench(): Promise<boolean> {
    const { snapshot, returnTabId } = store;
    // The newest history entry is the last one. The "back" case below ends up at the same entry,
    // because `navigateTabHistory` takes it from the end as well.
    const backRoute = store.historyOf(snapshot?.activeTabId).back.at(-1)?.route;
    const intent = desktopInfiniteModeExitIntent(
      snapshot,
      returnTabId,
      backRoute,
      ports.workbenchExitDestination(),
    );
    switch (intent.kind) {
      case "close-and-activate":
        return closeAndActivate(intent.tabId, intent.returnTabId);
      case "activate":
        return activate(intent.tabId);
      case "back":
        return store.navigateTabHistory("back");
      case "default":
        return navigateActiveTab(DEFAULT_ROUTE.route);
    }
  }

  /** Leaves the full-window workbench, after its transition, for where the user came from. */
  async function exitInfiniteMode(): Promise<void> {
    // A second request during the wait would otherwise run the exit twice.
    if (store.state().exiting) return;
    store.change({ exiting: true });
    const left = shownTab(store.state());
    await desktopTransitionDelay(WORKBENCH_EXIT_MS);
    // The user may have switched tabs during the 700 ms, or the window its workspace. The exit is
    // then dropped, as it would act on a tab that is no longer in front.
    const isThere = store.isCurrent() && shownTab(store.state())?.id === left?.id;
    // Forgotten only after a successful exit, so that another attempt still knows where to return.
    if (isThere && (await leaveWorkbench())) store.returnTabId = undefined;
    store.change({ exiting: false });
  }

  return {
    navigate: navigateProduct,
    open: navigateActiveTab,
    openNewTab,
    navigatePrimaryRoute,
    openDestination,
    navigateWorkspaceMenu,
    openModelSettings,
    returnTo,
    returnFromAttachment,
    openInWorkbench,
    navigateWorkbenchSession,
    openRecordingDetail,
    exitInfiniteMode,
  };
}

export type TabNavigation = ReturnType<typeof createTabNavigation>;

const TEXT = "input, textarea, [contenteditable=true]";

/** Whoever writes beside the page, such as in a chat, goes on whatever opens there. */
function isWriting(): boolean {
  const focused = document.activeElement;
  // A text field inside a dialog does not count as writing beside the page, so a page opened from
  // there still gets the focus.
  return focused?.matches(TEXT) === true && !focused.closest("[role=dialog]");
}

/** The same, and each page that is opened gets the focus. */
export const withPageFocus = (navigation: TabNavigation, takesFocus = () => !isWriting()): TabNavigation =>
  Object.fromEntries(
    Object.entries(navigation).map(([name, go]) => [
      name,
      (...input: unknown[]) => {
        // Asked before the call, because opening a page can move the focus, and then nobody would
        // seem to be writing.
        const gets = takesFocus();
        const opening = (go as (...values: unknown[]) => unknown)(...input);
        if (gets) void focusOpenedPage(opening);
        return opening;
      },
    ]),
  ) as TabNavigation;
