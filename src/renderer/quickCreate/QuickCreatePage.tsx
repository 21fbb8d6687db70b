import { ProductQuickCreateRouteBridge } from "@corvane/product-ui/quickActions/RouteBridge.tsx";
import { useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";

export function QuickCreatePage() {
  const { navigate } = useNavigation();
  return (
    <ProductQuickCreateRouteBridge
      workspaceSlug={useWorkspace().slug}
      onNavigate={(href) => void navigate(href)}
    />
  );
}
