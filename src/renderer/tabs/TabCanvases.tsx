/*
 * Renders a canvas for each listed workspace tab and marks the shown tab's as active, or the home
 * canvas when no tab is shown. TabCanvases derives plain props from the store's state; TabCanvas
 * wraps the page in the tab shell, the scroll keeper and an error boundary, and hands user actions
 * back to the store. A hidden workbench canvas is added when messages were queued at the first
 * render and no tab is on a workbench route.
 */
import { isDocumentTabRoute } from "@corvane/client-sdk/navigation/knowledgeRoutes.ts";
import {
  DEFAULT_ROUTE,
  HOME_ROUTE,
  isLocalWorkbenchRoute,
  isProductHomeRoute,
  WORKBENCH_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";
import { productWorkspaceTabs } from "@corvane/client-sdk/navigation/tabs.ts";
import { PageErrorState } from "@corvane/product-ui/shell/statusPages.tsx";
import { ProductDocumentTab } from "@corvane/product-ui/shell/tabs/ProductDocumentTab.tsx";
import { readGoingQueues } from "@corvane/product-ui/workbench/state/goingQueues.ts";
import { memo, useCallback, useState } from "react";
import { useAccount } from "../data/pageContext.ts";
import { TabPage } from "../routes/TabPage.tsx";
import { useNavigation } from "../shell/context.ts";
import { desktopWorkbenchApprovalPolicyScope } from "../workbench/memoryScope.ts";
import { DesktopPageErrorBoundary } from "./DesktopPageErrorBoundary.tsx";
import { DesktopTabContent } from "./DesktopTabContent.tsx";
import { shownHomeRoute, shownTab, type TabsState, type TabStore } from "./tabStore.ts";

/**
 * The props passed below leave out the title and the active state, so switching tabs does not by
 * itself render the pages again; a changed `visit` does, even on the same route.
 */
const MemoizedTabPage = memo(TabPage);

interface TabCanvasProps {
  readonly store: TabStore;
  readonly id: string;
  readonly route: string;
  readonly visit: number;
  readonly title: string;
  readonly active: boolean;
  readonly canClose: boolean;
  readonly startsHidden?: boolean | undefined;
}

/**
 * Apart from the store, the props are primitives, so memo's shallow comparison skips canvases
 * whose values did not change.
 */
const TabCanvas = memo(function TabCanvas({
  store,
  id,
  route,
  visit,
  title,
  active,
  canClose,
  startsHidden,
}: TabCanvasProps) {
  const { open } = useNavigation();
  // The route this canvas was rendered with goes along as the previous one, so that a late
  // replacement can be told from a current one.
  const replaceRoute = useCallback(
    (next: string) => store.replaceDocumentTab(id, route, next),
    [store, id, route],
  );
  const retained = isDocumentTabRoute(route) || isLocalWorkbenchRoute(route) || isProductHomeRoute(route);
  return (
    <ProductDocumentTab
      id={id}
      active={active}
      retained={retained}
      startsHidden={startsHidden}
      onReplaceRoute={replaceRoute}
    >
      <DesktopTabContent active={active} route={route}>
        <DesktopPageErrorBoundary
          route={route}
          fallback={(retry) => (
            <PageErrorState
              tabTitle={title}
              canClose={canClose}
              onRetry={retry}
              onClose={() => void store.closeTab(id)}
              onGoToWorkItems={() => void open(DEFAULT_ROUTE.route)}
            />
          )}
        >
          <MemoizedTabPage tabId={id} route={route} visit={visit} />
        </DesktopPageErrorBoundary>
      </DesktopTabContent>
    </ProductDocumentTab>
  );
});

/** One canvas per tab, and the home canvas, which has no stored tab. */
export function TabCanvases({ store, state }: { readonly store: TabStore; readonly state: TabsState }) {
  const tabs = state.snapshot?.tabs ?? [];
  // Undefined means that no tab is shown, which makes the home canvas active.
  const shown = shownTab(state);
  const { actorId } = useAccount();
  const { workspaceId } = store.ports;
  // Messages may wait there for their turn since before the page was loaded, or the workspace left.
  const [startsWorkbench] = useState(
    () => readGoingQueues(desktopWorkbenchApprovalPolicyScope(actorId, workspaceId)).length > 0,
  );
  // The queues are read once, at the first render, so this canvas does not vanish when they empty.
  // It gives way as soon as a tab takes a workbench route, since that tab's own canvas then
  // renders the workbench.
  const needsWorkbench = startsWorkbench && !tabs.some(({ route }) => isLocalWorkbenchRoute(route));
  // Not in display order: moving an element would reset its scroll offsets and reload its frames.
  const canvases = productWorkspaceTabs(tabs).sort((a, b) => (a.id < b.id ? -1 : 1));
  return (
    <>
      {canvases.map(({ id, route, title, pinned }) => (
        <TabCanvas
          key={id}
          store={store}
          id={id}
          route={route}
          visit={state.visits.get(id) ?? 0}
          title={title}
          active={id === shown?.id}
          canClose={!pinned && tabs.length > 1}
          startsHidden={startsWorkbench && isLocalWorkbenchRoute(route)}
        />
      ))}
      {needsWorkbench && (
        <TabCanvas
          store={store}
          id={`workbench-canvas-${workspaceId}`}
          route={WORKBENCH_ROUTE}
          visit={0}
          title={store.titleOf(WORKBENCH_ROUTE)}
          active={false}
          canClose={false}
          startsHidden
        />
      )}
      <TabCanvas
        store={store}
        id={`home-canvas-${workspaceId}`}
        route={shownHomeRoute(state) ?? HOME_ROUTE}
        visit={0}
        title={store.titleOf(HOME_ROUTE)}
        active={!shown}
        canClose={false}
      />
    </>
  );
}
