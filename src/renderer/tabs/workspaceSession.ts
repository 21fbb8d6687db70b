/*
 * Builds the tab store for one signed-in workspace and connects it to the desktop host, the
 * navigation functions and the pending deep links and notifications in the frame's state. Starting
 * the session subscribes to its events and then loads the tabs; what was pending opens after the
 * load, or on a later change of the frame. The scope captured at creation decides whether the
 * session is still current, and work that finishes after an account or workspace change is dropped
 * on that ground.
 */
import { HOME_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { createTranslator, type Translate } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import {
  FIRST_COLLABORATION_STEP,
  firstRunGuideScope,
  readLocalWorkbenchFirstRunGuideStep,
} from "@corvane/product-ui/guide/guideProgress.ts";
import { confirmDocumentTabsClose } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { currentWorkspace, type SignedInWorkspace } from "../../shared/identity/authState.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import { accountOf, scopeOf } from "../app/frameState.ts";
import { deepLinkMessage, desktopTargetForDeepLink, isEntityLink } from "./deepLinks.ts";
import { createTabNavigation, withPageFocus } from "./navigation.ts";
import { createNotificationOpener } from "./notificationOpen.ts";
import { loadWorkspaceTabs } from "./startup.ts";
import { shownRoute, shownTab, TabStore } from "./tabStore.ts";

const ignore = () => undefined;
const onPageHidden = onWindowEvent("pagehide");

/** The tabs of the workspace that the window is in, joined to the host and to the window's state. */
export function createWorkspaceSession(frame: DesktopFrame, initial: SignedInWorkspace) {
  const { identity, shell, tabs } = frame.desktop;
  // Read once and kept. isCurrent compares it with the live scope, so it must not be recomputed
  // later.
  const scope = scopeOf(frame.state().auth) ?? "";
  const guideScope = firstRunGuideScope(accountOf(frame.state().auth)?.actorId ?? "", initial.id);
  // Reads the live workspace, so a changed role is seen; once the session is no longer current it
  // falls back to the initial one. It refers to the store declared below, so it can't be called
  // before that exists.
  const workspace = () => (store.isCurrent() && currentWorkspace(frame.state().auth)) || initial;
  // Follows the language, which may change while the workspace is open.
  const translate: Translate = (key, ...values) => createTranslator(frame.state().locale)(key, ...values);

  const store: TabStore = new TabStore({
    workspaceId: initial.id,
    send: (command) => tabs.apply(initial.id, command),
    isCurrent: () => scopeOf(frame.state().auth) === scope,
    translate,
    showError: (text) => productToast.error(text, { id: "desktop-tabs" }),
    confirmDiscard: confirmDocumentTabsClose,
  });

  const tabNavigation = createTabNavigation(store, {
    workspace,
    workspaces: () => accountOf(frame.state().auth)?.workspaces ?? [],
    async selectWorkspace(workspaceId) {
      const next = await identity.selectWorkspace(workspaceId);
      // The scope may have changed during the request; a late answer must not overwrite the newer
      // sign-in state.
      if (store.isCurrent()) frame.updateAuth(next);
    },
    openWorkspaceOverlay: (workspaceOverlay) => frame.change({ workspaceOverlay }),
    workbenchExitDestination: () =>
      readLocalWorkbenchFirstRunGuideStep(guideScope) === FIRST_COLLABORATION_STEP ? "my-work" : "previous",
  });

  const navigation = withPageFocus(tabNavigation);
  // The click was outside the window.
  const notified = withPageFocus(tabNavigation, () => true);

  const openPendingNotification = createNotificationOpener(frame, store, notified, translate);

  const pendingLinks = () => frame.state().pendingDeepLinks?.filter(isEntityLink) ?? [];
  const removeLinks = (links: readonly DeepLink[]) =>
    frame.change({
      pendingDeepLinks: frame.state().pendingDeepLinks?.filter((link) => !links.includes(link)),
    });

  async function openPendingLinks(): Promise<void> {
    const links = pendingLinks();
    // Without a snapshot the links stay pending in the frame's state, and a later call picks them
    // up.
    if (links.length === 0 || !store.snapshot || !store.isCurrent()) return;
    // Removed first, so that a link arriving meanwhile does not open these a second time.
    removeLinks(links);
    for (const link of links) {
      // Links open one after another, so the last that succeeds ends up in front. One without a
      // target, or whose navigation fails to open, sets no message.
      const target = desktopTargetForDeepLink(link);
      if (target && (await navigation.open(target.route)))
        store.change({ message: deepLinkMessage(link, translate) });
    }
  }

  async function load(): Promise<void> {
    // Captured before loading, and exactly these are removed in onLoaded. A link that arrives
    // during the load stays pending for openPendingLinks below.
    const links = pendingLinks();
    await loadWorkspaceTabs(store, {
      load: () => frame.loadTabs(initial.id),
      role: workspace().role,
      links,
      navigationType: frame.navigationType,
      returnRoute: frame.accountReturnRoutes.get(scope),
      onLoaded() {
        // Applies to the first successful load only; a retry after that must not see it again.
        frame.navigationType = undefined;
        removeLinks(links);
      },
    });
    await openPendingLinks();
    await openPendingNotification();
  }

  function closeTabOrWindow() {
    const tab = shownTab(store.state());
    // The last tab isn't closed by itself: with one tab, or none shown, the window closes instead;
    // with two, only the shown tab goes.
    return tab && store.snapshot?.tabs.length !== 1
      ? store.closeTab(tab.id)
      : shell.closeWindow().catch(ignore);
  }

  const commands: Partial<Record<ShellCommand, () => unknown>> = {
    "app.open-home": () => navigation.navigatePrimaryRoute(HOME_ROUTE),
    "tab.new": () => store.snapshot && store.addTab(),
    "tab.close": closeTabOrWindow,
    "tab.next": () => store.activateRelativeTab(1),
    "tab.previous": () => store.activateRelativeTab(-1),
    "overlay.workspace": () => frame.change({ workspaceOverlay: "select" }),
    "workflow-recorder.open": () => navigation.open("/skills/recorder"),
  };

  /** Returns the function that ends the session for good. */
  function start(): () => void {
    const stops = [
      frame.subscribe(() => void openPendingLinks()),
      frame.subscribe(() => void openPendingNotification()),
      shell.onCommand((command) => void commands[command]?.()),
      onPageHidden(store.saveSelection),
      shell.onNavigationGesture((direction) => void store.navigateTabHistory(direction)),
    ];
    void load();
    return () => {
      // The route must be read before the store is disposed. It is kept under this scope, where
      // the next load for the same scope finds it as its return route.
      const route = shownRoute(store.state());
      if (route !== undefined) frame.accountReturnRoutes.set(scope, route);
      for (const stop of stops) stop();
      store.dispose();
    };
  }

  return { store, navigation, start, retry: load };
}
