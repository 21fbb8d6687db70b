/*
 * Serves the quick-create route by passing the workspace slug and navigation to the shared bridge
 * component. It renders nothing until the readiness store says that DesktopQuickCreate is
 * listening, since a request made earlier would have no subscriber.
 */
import { useStore } from "@corvane/product-ui/data/store.ts";
import { ProductQuickCreateRouteBridge } from "@corvane/product-ui/quickActions/RouteBridge.tsx";
import { useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";
import { quickCreateReadiness } from "./readiness.ts";

export function QuickCreatePage() {
  const { slug } = useWorkspace();
  const { navigate } = useNavigation();
  if (!useStore(quickCreateReadiness, ({ isListening }) => isListening)) return null;
  return <ProductQuickCreateRouteBridge workspaceSlug={slug} onNavigate={(href) => void navigate(href)} />;
}
