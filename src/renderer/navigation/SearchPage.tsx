/*
 * Connects the product's search route to the desktop, giving it the workspace's slug and the tab
 * navigation for its links.
 */
import { ProductSearchRouteBridge } from "@corvane/product-ui/quickActions/RouteBridge.tsx";
import { useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

export function SearchPage() {
  const { navigate } = useNavigation();
  return (
    <ProductSearchRouteBridge
      workspaceSlug={useWorkspace().slug}
      onNavigate={(href) => void navigate(href)}
    />
  );
}
