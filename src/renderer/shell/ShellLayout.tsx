/*
 * Lays out the window: tab bar, rail, sidebar and the canvases of the open tabs. The destination
 * decides between a bare canvas and the layout with a sidebar, and the outcome goes both to the
 * child components and into data attributes on the root element, by which styles can tell the
 * modes apart. Until the tabs have a snapshot, a loading state takes the place of their canvases.
 * Two hooks hold what the layout remembers by itself: whether the sidebar is collapsed, and
 * whether home was left a moment ago.
 */
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductWorkbenchShell } from "@corvane/product-ui/shell/ProductWorkbenchShell.tsx";
import { SidebarSection } from "@corvane/product-ui/shell/Sidebar.tsx";
import { SkipLink } from "@corvane/product-ui/shell/SkipLink.tsx";
import { LoadingState } from "@corvane/product-ui/shell/statusPages.tsx";
import { useEffect, useState, useSyncExternalStore } from "react";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import type { FrameState } from "../app/frameState.ts";
import { hasWindowControls, WindowControls } from "../app/WindowControls.tsx";
import { useWorkspace } from "../data/pageContext.ts";
import { TabCanvases } from "../tabs/TabCanvases.tsx";
import type { TabsState, TabStore } from "../tabs/tabStore.ts";
import { WorkspaceTabBar } from "../tabs/WorkspaceTabBar.tsx";
import { useShellState } from "./context.ts";
import { Account, Destination, Workspaces } from "./PrimaryNavigation.tsx";
import { SidebarMenu } from "./SidebarMenu.tsx";
import { Slot } from "./Slot.tsx";

/**
 * How long the root element keeps data-home-exit; styles that depend on the attribute have to
 * finish within it.
 */
const HOME_EXIT_MS = 420;
const SIDEBAR_COLLAPSED_KEY = "corvane:sidebar-collapsed";

/**
 * Matches a single orchestration such as /orchestrations/7, but neither /orchestrations nor
 * /orchestrations/?tab=a.
 */
const hasCanvas = (route: string) => /^\/orchestrations\/[^/?#]/.test(route);
/** No window is so small, but with large type little fits. */
const narrow = matchMedia("(width < 44rem)");

/**
 * Kept outside the hook so that it stays the same function: useSyncExternalStore subscribes anew
 * whenever it is given another one.
 */
function followWidth(onChange: () => void): () => void {
  narrow.addEventListener("change", onChange);
  return () => narrow.removeEventListener("change", onChange);
}

/**
 * Gives the current state and a function that toggles it. Ordinarily the choice holds for all
 * routes and is kept in localStorage. On a canvas route or in a narrow window the sidebar starts
 * collapsed, and opening it is remembered just for that route, which leaves the stored choice
 * alone. A missing route defaults to a string so that it can't equal an openedBeside that is still
 * undefined, which would count as open.
 */
function useSidebarCollapsed(route = "") {
  const [collapsed, setCollapsed] = useState(() => localStorage.getItem(SIDEBAR_COLLAPSED_KEY) === "true");
  const [openedBeside, setOpenedBeside] = useState<string>();
  const isNarrow = useSyncExternalStore(followWidth, () => narrow.matches);
  // A page that needs the room has the sidebar beside it only until it is left.
  if (hasCanvas(route) || isNarrow) {
    // Opened at /orchestrations/7, the sidebar is collapsed at /orchestrations/8 because the two
    // differ; no effect has to reset it.
    const isOpen = openedBeside === route;
    return [!isOpen, () => setOpenedBeside(isOpen ? undefined : route)] as const;
  }
  function toggle() {
    setCollapsed(!collapsed);
    // Negated here as well, since collapsed keeps its old value until the next render.
    localStorage.setItem(SIDEBAR_COLLAPSED_KEY, String(!collapsed));
  }
  return [collapsed, toggle] as const;
}

/** True for a moment after the home canvas was left. */
function useHomeExit(homeMode: boolean): boolean {
  const [wasHome, setWasHome] = useState(homeMode);
  // Set during the render rather than in an effect: React renders again at once, so the visit is
  // on record before home can be left. The check for wasHome keeps this from looping.
  if (homeMode && !wasHome) setWasHome(true);
  useEffect(() => {
    // The timer runs only away from home. Coming back within the 420 ms clears it, so a late reset
    // can't fall into the new visit.
    const timer = homeMode ? undefined : setTimeout(() => setWasHome(false), HOME_EXIT_MS);
    return () => clearTimeout(timer);
  }, [homeMode]);
  // Leaving home makes this true in the very same render, and the timer ends it.
  return wasHome && !homeMode;
}

interface ShellLayoutProps {
  readonly frame: DesktopFrame;
  readonly state: FrameState;
  readonly store: TabStore;
  readonly tabs: TabsState;
  readonly onRetry: () => void;
}

export function ShellLayout({ frame, state, store, tabs, onRetry }: ShellLayoutProps) {
  const t = useTranslate();
  const workspace = useWorkspace();
  const { destination, exiting, activeRoute } = useShellState();
  const [sidebarCollapsed, toggleSidebar] = useSidebarCollapsed(activeRoute);
  const homeMode = destination === "home";
  const homeExit = useHomeExit(homeMode);
  const infiniteMode = destination === "workbench";
  // What shows first is not known before the tabs are, and a sidebar must not flash.
  const canvasOnly = destination !== "collaboration" || !tabs.snapshot;
  // A bare canvas hides the tab bar, which otherwise carries the window controls, so a strip at
  // the top has to offer them or a place to drag the window. The workbench gets floating controls
  // instead.
  const needsTitleBar = canvasOnly && !infiniteMode;
  const os = state.applicationInfo?.os;
  const windowControls = (floating: boolean) => (
    <WindowControls floating={floating} frame={frame} state={state} translate={t} />
  );

  // While a workspace overlay is open the shell is inert, so neither focus nor clicks reach what
  // lies beneath; the overlay therefore has to be drawn outside this element. Flags are passed as
  // true or undefined because React writes a false data attribute out as the text "false", which a
  // selector for the mere attribute would still match. The retry button is offered only after the
  // tabs failed to load.
  return (
    <main
      // Of the landmarks, only the page itself is the main one.
      role="group"
      className="desktop-shared-shell relative flex h-full flex-col bg-canvas"
      data-primary-canvas={canvasOnly || undefined}
      data-primary-destination={destination}
      data-primary-switch-burst={tabs.switchBurst || undefined}
      data-home-mode={homeMode || undefined}
      data-home-exit={homeExit || undefined}
      data-infinite-mode={infiniteMode || undefined}
      data-infinite-transition={exiting ? "exiting" : undefined}
      data-platform={os}
      data-sidebar-collapsed={sidebarCollapsed || undefined}
      aria-busy={tabs.pendingCommands > 0 || exiting}
      inert={state.workspaceOverlay !== undefined}
    >
      <SkipLink />
      {needsTitleBar && os === "macos" && (
        <div
          aria-hidden="true"
          data-cvn-drag-region="true"
          className="desktop-window-drag-area absolute inset-x-0 top-0 h-2"
        />
      )}
      {needsTitleBar && hasWindowControls(state) && (
        <div
          data-home={homeMode || undefined}
          data-cvn-drag-region="true"
          className="desktop-windows-titlebar flex shrink-0 justify-end pr-2"
        >
          {windowControls(false)}
        </div>
      )}
      <WorkspaceTabBar
        store={store}
        state={tabs}
        hidden={canvasOnly}
        sidebarCollapsed={sidebarCollapsed}
        onToggleSidebar={toggleSidebar}
        actions={windowControls(false)}
      />
      {exiting && (
        <div className="desktop-infinite-transition" data-phase="exiting">
          <div aria-hidden="true" />
        </div>
      )}
      <ProductWorkbenchShell
        presentation={canvasOnly ? "canvas-only" : "default"}
        sidebarCollapsed={sidebarCollapsed}
        workspaceName={workspace.name}
        workspaceSwitcher={<Workspaces frame={frame} />}
        destinations={
          <>
            <Destination name="home" />
            <Destination name="workbench" />
            <Destination name="collaboration" />
          </>
        }
        tools={
          <>
            <Slot name="railTools" />
            <Destination name="feedback" />
            <Destination name="settings" />
            <Account frame={frame} logoutPending={state.logoutPending} />
          </>
        }
        sidebar={
          <>
            <SidebarSection>
              <Slot name="pinnedActions" />
            </SidebarSection>
            <SidebarMenu />
            <Slot name="sidebarSections" />
          </>
        }
        assistant={<Slot name="assistant" />}
      >
        {tabs.snapshot ? (
          <TabCanvases store={store} state={tabs} />
        ) : (
          <LoadingState
            message={tabs.message}
            retry={tabs.loadFailed && <Button onClick={onRetry}>{t("common.retry")}</Button>}
          />
        )}
      </ProductWorkbenchShell>
      {infiniteMode && windowControls(true)}
    </main>
  );
}
