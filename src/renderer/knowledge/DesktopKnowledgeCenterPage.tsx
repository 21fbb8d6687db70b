/*
 * Renders the knowledge centre in a tab and hands it the route, visit and navigate through the
 * provider. Settings routes are taken from the shell, the others from the route state. While a
 * document is in view, an element that draws nothing names the tab after it.
 */
import { knowledgePlace } from "@corvane/client-sdk/knowledge/places.ts";
import { useDocument } from "@corvane/product-ui/knowledge/document/useDocument.ts";
import { ProductKnowledgeCenterPage } from "@corvane/product-ui/knowledge/ProductKnowledgeCenterPage.tsx";
import { useRouteState } from "../routes/useRouteState.ts";
import { useRoute, useTabTitle } from "../shell/context.ts";
import { KnowledgeCenterProvider } from "./KnowledgeCenterProvider.tsx";

function DocumentTabTitle({ id }: { readonly id: string }) {
  // Undefined as long as the document has no data.
  useTabTitle(useDocument(id).data?.title);
  return undefined;
}

export function DesktopKnowledgeCenterPage() {
  const { route: shown, visit } = useRoute();
  const [next, navigate] = useRouteState();
  // Unsaved settings have to stay until their user has agreed to leave them.
  const route = shown.startsWith("/settings") ? shown : next;
  const place = knowledgePlace(route);
  return (
    <KnowledgeCenterProvider page={{ route, visit, navigate }}>
      {place.view === "document" && <DocumentTabTitle key={place.id} id={place.id} />}
      <ProductKnowledgeCenterPage />
    </KnowledgeCenterProvider>
  );
}
