import { KnowledgeContext } from "@corvane/product-ui/knowledge/context.ts";
import { ProductKnowledgeCenterPage } from "@corvane/product-ui/knowledge/ProductKnowledgeCenterPage.tsx";
import { useMemo } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useRouteState } from "../routes/useRouteState.ts";
import { useNavigation } from "../shell/context.ts";
import { useKnowledgeClient } from "./useKnowledgeClient.ts";

/** A processed document alone makes several events. */
const AGGREGATES = ["knowledge_document", "knowledge_folder", "knowledge_library", "knowledge_settings"];

export function DesktopKnowledgeCenterPage() {
  const client = useKnowledgeClient();
  const { id: workspaceId } = useWorkspace();
  const { openNewTab } = useNavigation();
  const [route, navigate] = useRouteState();
  const changes = useMemo(() => onWorkspaceEvents(workspaceId, AGGREGATES), [workspaceId]);
  return (
    <KnowledgeContext
      value={{
        client,
        route,
        navigate,
        openDocument: (documentRoute, title) => void openNewTab(documentRoute, title),
        changes,
      }}
    >
      <ProductKnowledgeCenterPage />
    </KnowledgeContext>
  );
}
