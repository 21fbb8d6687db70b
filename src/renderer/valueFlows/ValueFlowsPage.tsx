/*
 * Gives the shared value flow page its API, the acting user, the workspace and a view state that
 * lives in the route. Reading parses the route's search parameters, and changing writes a new
 * route, so the route is the only copy of that state. Workspace events on published flows and
 * instances invalidate the cached queries.
 */
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import {
  defaultValueFlowRouteState,
  valueFlowRouteState,
} from "@corvane/client-sdk/valueFlows/routeState.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { ProductValueFlowProvider, VALUE_FLOWS } from "@corvane/product-ui/valueFlows/context.ts";
import { ProductValueFlowPage } from "@corvane/product-ui/valueFlows/ProductValueFlowPage.tsx";
import { useEffect } from "react";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";

export function ValueFlowsPage() {
  const { valueFlows } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  const [route, changeRoute] = useRouteState();
  // The effect below depends on this function and on the workspace id; a change of either ends the
  // subscription and starts a new one.
  const invalidate = useInvalidate();
  // Drafts are left alone: somebody may be typing in one.
  useEffect(
    () =>
      onWorkspaceEvents(id, ["published_value_flow", "value_flow_instance"])(
        () => void invalidate([VALUE_FLOWS]),
      ),
    [id, invalidate],
  );
  return (
    <ProductValueFlowProvider
      value={{
        api: valueFlows,
        actorId,
        workspaceId: id,
        state: valueFlowRouteState(parseRoute(route).searchParams),
        // Builds on the route of this render, so the new state is merged into what is shown now.
        change: (state) => changeRoute(withRouteState(route, state, defaultValueFlowRouteState)),
      }}
    >
      <ProductValueFlowPage />
    </ProductValueFlowProvider>
  );
}
