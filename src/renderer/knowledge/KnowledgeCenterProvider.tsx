/*
 * Supplies the context of the knowledge centre: its client, its ways to navigate and open
 * documents, and its subscriptions to changes. The defaults open new tabs, and a page's own route,
 * visit and navigate replace them.
 */
import { KnowledgeContext, type KnowledgeCenter } from "@corvane/product-ui/knowledge/context.ts";
import { useMemo, type ReactNode } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onScopeEvents } from "../realtime/invalidation.ts";
import { useNavigation } from "../shell/context.ts";
import { useKnowledgeClient } from "./useKnowledgeClient.ts";

const AGGREGATES = ["knowledge_document", "knowledge_folder", "knowledge_library", "knowledge_settings"];
/** An import of many files makes thousands of events. */
const LIST_INTERVAL_MS = 1500;

interface KnowledgeCenterProviderProps {
  /** Absent on other pages: what their parts of the knowledge centre lead to opens in a tab of its own. */
  readonly page?: Pick<KnowledgeCenter, "route" | "visit" | "navigate">;
  readonly children: ReactNode;
}

export function KnowledgeCenterProvider({ page, children }: KnowledgeCenterProviderProps) {
  const client = useKnowledgeClient();
  const { id: workspaceId } = useWorkspace();
  const { openNewTab } = useNavigation();
  const port = useMemo((): Omit<KnowledgeCenter, "client"> => {
    const scope = { type: "workspace", id: workspaceId } as const;
    // Made outside changesOf, so that asking for the lists again returns the same function until
    // the memo is renewed.
    const onLists = onScopeEvents(workspaceId, scope, AGGREGATES, LIST_INTERVAL_MS);
    return {
      route: "",
      navigate: (route) => void openNewTab(route),
      openDocument: (route, title) => void openNewTab(route, title),
      // Without an id, the listed aggregates are followed at the interval; with one, the events
      // whose aggregateId equals it.
      changesOf: (documentId) =>
        documentId === undefined
          ? onLists
          : onScopeEvents(workspaceId, scope, ({ aggregateId }) => aggregateId === documentId),
    };
  }, [workspaceId, openNewTab]);
  // The order counts: page has to follow the defaults to win over them.
  return <KnowledgeContext value={{ ...port, ...page, client }}>{children}</KnowledgeContext>;
}
