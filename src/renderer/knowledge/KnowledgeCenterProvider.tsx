import { KnowledgeContext } from "@corvane/product-ui/knowledge/context.ts";
import { useMemo, type ReactNode } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation } from "../shell/context.ts";
import { useKnowledgeClient } from "./useKnowledgeClient.ts";

/** A processed document alone makes several events. */
const AGGREGATES = ["knowledge_document", "knowledge_folder", "knowledge_library", "knowledge_settings"];

/** For parts of the knowledge centre on other pages. What they lead to opens in a tab of its own. */
export function KnowledgeCenterProvider({ children }: { readonly children: ReactNode }) {
  const client = useKnowledgeClient();
  const { id: workspaceId } = useWorkspace();
  const { openNewTab } = useNavigation();
  const changes = useMemo(() => onWorkspaceEvents(workspaceId, AGGREGATES), [workspaceId]);
  const openDocument = (route: string, title: string) => void openNewTab(route, title);
  return (
    <KnowledgeContext
      value={{ client, route: "", navigate: (route) => openDocument(route, ""), openDocument, changes }}
    >
      {children}
    </KnowledgeContext>
  );
}
