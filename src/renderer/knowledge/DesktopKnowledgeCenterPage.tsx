import { KnowledgeContext, type KnowledgeCenter } from "@corvane/product-ui/knowledge/context.ts";
import { ProductKnowledgeCenterPage } from "@corvane/product-ui/knowledge/ProductKnowledgeCenterPage.tsx";
import { useMemo } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onScopeEvents } from "../realtime/invalidation.ts";
import { useRouteState } from "../routes/useRouteState.ts";
import { useNavigation } from "../shell/context.ts";
import { useKnowledgeClient } from "./useKnowledgeClient.ts";

const AGGREGATES = ["knowledge_document", "knowledge_folder", "knowledge_library", "knowledge_settings"];
/** An import of many files makes thousands of events. */
const LIST_INTERVAL_MS = 1500;

export function DesktopKnowledgeCenterPage() {
  const client = useKnowledgeClient();
  const { id: workspaceId } = useWorkspace();
  const { openNewTab } = useNavigation();
  const [route, navigate] = useRouteState();
  const port = useMemo((): Pick<KnowledgeCenter, "openDocument" | "changesOf"> => {
    const scope = { type: "workspace", id: workspaceId } as const;
    const onLists = onScopeEvents(workspaceId, scope, AGGREGATES, LIST_INTERVAL_MS);
    return {
      openDocument: (documentRoute, title) => void openNewTab(documentRoute, title),
      changesOf: (documentId) =>
        documentId === undefined
          ? onLists
          : onScopeEvents(workspaceId, scope, ({ aggregateId }) => aggregateId === documentId),
    };
  }, [workspaceId, openNewTab]);
  return (
    <KnowledgeContext value={{ ...port, client, route, navigate }}>
      <ProductKnowledgeCenterPage />
    </KnowledgeContext>
  );
}
