import type { KnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { isKnowledgeProcessing } from "@corvane/client-sdk/knowledge/documentState.ts";
import type { KnowledgeBootstrap } from "@corvane/client-sdk/knowledge/records.ts";
import { createContext, use, useState } from "react";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useQuery, type Query } from "../data/useQuery.ts";

/** The key prefix of everything that is read from the knowledge centre. */
export const KNOWLEDGE = "knowledge";
/** The same for what a version holds, which never changes. */
export const KNOWLEDGE_CONTENT = "knowledgeContent";

const PROCESSING_POLL_MS = 3000;

/** What every part of the knowledge centre's screens needs. */
export interface KnowledgeCenter {
  readonly client: KnowledgeCenterClient;
  /** The page's own, with its filters. */
  readonly route: string;
  /** Grows whenever the page is asked for its route again. */
  readonly visit?: number;
  readonly navigate: (route: string) => void;
  /** Shows a document in a tab of its own. */
  readonly openDocument: (route: string, title: string) => void;
  /** False where documents may only be read. */
  readonly canDownload?: boolean;
  /** Signals that this document may have changed; without one, that any, or a folder or library, may have. */
  readonly changesOf: (documentId: string | undefined) => InvalidationSource;
}

export const KnowledgeContext = createContext<KnowledgeCenter | undefined>(undefined);

export function useKnowledge(): KnowledgeCenter {
  const knowledge = use(KnowledgeContext);
  if (!knowledge) throw new Error("KNOWLEDGE_CENTER_MISSING");
  return knowledge;
}

/** For the element that shows a document: notices of what the member looks at count as read. */
export function useNoticeMark(documentId: string) {
  const { workspaceId } = useKnowledge().client.scope;
  return {
    "data-notification-knowledge-document": documentId,
    "data-notification-workspace-id": workspaceId,
  };
}

interface KnowledgeQueryOptions<Data> {
  /** Without the prefix. */
  readonly key: readonly unknown[];
  readonly load: (client: KnowledgeCenterClient) => Promise<Data>;
  /** The only one that it is about. */
  readonly documentId?: string;
  readonly enabled?: boolean;
  readonly keepPrevious?: boolean;
  readonly pollMs?: number;
}

/** Stays current, and is read every few seconds while the server still works on what it shows. */
export function useKnowledgeQuery<Data>({
  key,
  load,
  documentId,
  pollMs,
  ...options
}: KnowledgeQueryOptions<Data>): Query<Data> {
  const { client, changesOf } = useKnowledge();
  const [isProcessing, setProcessing] = useState(false);
  const query = useQuery({
    key: [KNOWLEDGE, ...key],
    load: () => load(client),
    invalidateOn: [changesOf(documentId)],
    pollMs: isProcessing ? PROCESSING_POLL_MS : (pollMs ?? false),
    ...options,
  });
  const isStillProcessing = query.error === undefined && isKnowledgeProcessing(query.data);
  if (isStillProcessing !== isProcessing) setProcessing(isStillProcessing);
  return query;
}

/** What the member may do here, and the workspace's limits. */
export const useKnowledgeBootstrap = (): Query<KnowledgeBootstrap> =>
  useKnowledgeQuery({ key: ["bootstrap"], load: ({ api }) => api.getKnowledgeBootstrap() });
