/*
 * Shows the workspace's pins in the sidebar and decides how a click opens them. The chosen work
 * item is kept in state together with the route it was opened over, which ties its drawer to that
 * page. Workspace events about pins, work items and projects make the list reload.
 */
import { resourceRoute } from "@corvane/client-sdk/navigation/resources.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { ProductResourcePins } from "@corvane/product-ui/navigation/ProductResourcePins.tsx";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useShellState } from "../shell/context.ts";

const WorkItemDrawer = lazyScreen(
  async () => (await import("../workItems/detail/WorkItemDrawer.tsx")).WorkItemDrawer,
  null,
);

/** A pinned project opens as a page; a pinned work item opens over the page that the user is on. */
export function ResourcePins() {
  const { id: workspaceId } = useWorkspace();
  // Without an active route, "/" gives the path and the comparison below a string to work with.
  const { activeRoute = "/" } = useShellState();
  const { navigate, openNewTab } = useNavigation();
  const [shown, setShown] = useState<{ readonly workItemId: string; readonly over: string }>();
  // Opened over /work, the drawer goes away once the route is /inbox. Setting state during
  // rendering makes React render again at once; the condition is false by then, so it doesn't
  // loop.
  if (shown && shown.over !== activeRoute) setShown(undefined);
  return (
    <>
      <ProductResourcePins
        currentPath={parseRoute(activeRoute).pathname}
        invalidateOn={[onWorkspaceEvents(workspaceId, ["pin", "work_item", "project"])]}
        onOpen={(pin) =>
          pin.targetType === "PROJECT"
            ? void navigate(resourceRoute("PROJECT", pin.targetId))
            : setShown({ workItemId: pin.targetId, over: activeRoute })
        }
        onOpenInNewTab={(route, title) => void openNewTab(route, title)}
      />
      {shown && <WorkItemDrawer workItemId={shown.workItemId} onClose={() => setShown(undefined)} />}
    </>
  );
}
