import { ProductKnowledgeCenterPage } from "@corvane/product-ui/knowledge/ProductKnowledgeCenterPage.tsx";
import { useRouteState } from "../routes/useRouteState.ts";
import { KnowledgeCenterProvider } from "./KnowledgeCenterProvider.tsx";

export function DesktopKnowledgeCenterPage() {
  const [route, navigate] = useRouteState();
  return (
    <KnowledgeCenterProvider page={{ route, navigate }}>
      <ProductKnowledgeCenterPage />
    </KnowledgeCenterProvider>
  );
}
