/*
 * Shows a work item in a drawer that supplies its own route context, because there is no tab
 * around it to provide one. The id held in state determines the route, and choosing a related item
 * swaps that id.
 */
import { resourceRoute } from "@corvane/client-sdk/navigation/resources.ts";
import { ProductWorkItemDetailDrawer } from "@corvane/product-ui/workItems/detail/DetailStates.tsx";
import { useState } from "react";
import { pageRoute, RouteContext } from "../../shell/context.ts";
import { DesktopWorkItemDetailPage } from "./DesktopWorkItemDetailPage.tsx";

interface WorkItemDrawerProps {
  readonly workItemId: string;
  readonly onClose: () => void;
}

/** An item over the window, outside any tab. Related items take its place. */
export function WorkItemDrawer({ workItemId, onClose }: WorkItemDrawerProps) {
  // The prop only sets the first item; later changes to it are not followed while the drawer stays
  // mounted.
  const [shownId, setShownId] = useState(workItemId);
  const route = resourceRoute("WORK_ITEM", shownId);
  return (
    <RouteContext value={pageRoute(route, "", true)}>
      <ProductWorkItemDetailDrawer onClose={onClose}>
        <DesktopWorkItemDetailPage
          embedded
          route={route}
          onOpenWorkItemDetail={setShownId}
          onClose={onClose}
        />
      </ProductWorkItemDetailDrawer>
    </RouteContext>
  );
}
