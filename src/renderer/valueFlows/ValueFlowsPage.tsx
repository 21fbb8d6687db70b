import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import {
  defaultValueFlowRouteState,
  valueFlowRouteState,
} from "@corvane/client-sdk/valueFlows/routeState.ts";
import { ProductValueFlowProvider } from "@corvane/product-ui/valueFlows/context.ts";
import { ProductValueFlowPage } from "@corvane/product-ui/valueFlows/ProductValueFlowPage.tsx";
import { useAccount, useWorkspaceBridge } from "../data/pageContext.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";

export function ValueFlowsPage() {
  const { valueFlows } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const [route, changeRoute] = useRouteState();
  return (
    <ProductValueFlowProvider
      value={{
        api: valueFlows,
        actorId,
        state: valueFlowRouteState(parseRoute(route).searchParams),
        change: (state) => changeRoute(withRouteState(route, state, defaultValueFlowRouteState)),
      }}
    >
      <ProductValueFlowPage />
    </ProductValueFlowProvider>
  );
}
