/*
 * Loads one runtime, picked by the route's second segment and an optional tool, and hands it to
 * the shared page. Workspace events that concern this runtime make it load again.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductRuntimeDetailPage } from "@corvane/product-ui/runtimes/ProductRuntimeDetailPage.tsx";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { runtimeDetailChanged, useRuntimeActions } from "./runtimeData.ts";

export function DesktopRuntimeDetailPage() {
  const { runtimes } = useBridge();
  const { id } = useWorkspace();
  const { navigate } = useNavigation();
  const route = useRoute();
  const runtimeId = route.segments[1] ?? "";
  const tool = route.query.get("tool")?.trim() ?? "";
  // Runtime and tool are both in the key, so the answers for different tools don't replace one
  // another.
  const query = useQuery({
    key: ["runtimes", "detail", runtimeId, tool],
    load: () => runtimes.loadDetail(id, runtimeId, tool),
    invalidateOn: [onWorkspaceEvents(id, (event) => runtimeDetailChanged(event, runtimeId))],
  });
  useTabTitle(query.data?.runtime.name);
  // Keyed by the runtime, so moving to another one mounts the page afresh instead of keeping its
  // state.
  return (
    <ProductRuntimeDetailPage
      key={runtimeId}
      query={query}
      actions={useRuntimeActions()}
      onBack={() => void navigate("/runtimes")}
    />
  );
}
