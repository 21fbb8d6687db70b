import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import type { Query } from "../../data/useQuery.ts";
import { useKnowledgeQuery } from "../context.ts";

/** The end of a share makes no event for whom it was shared with. */
const RIGHTS_POLL_MS = 15_000;

/** An opened document. It is gone as soon as the member may no longer read it. */
export function useDocument(id: string | undefined): Query<KnowledgeDocument> {
  const query = useKnowledgeQuery({
    key: ["document", id],
    load: ({ api }) => api.getKnowledgeDocument(id ?? ""),
    documentId: id ?? "",
    enabled: id !== undefined,
    pollMs: RIGHTS_POLL_MS,
  });
  const isGone = /^(?:notFound|accessDenied)\b/.test(failureText(query.error));
  return isGone ? { ...query, data: undefined } : query;
}

/** To readers, every document is published. */
const seesDrafts = ({ canEdit, reviewStatus }: KnowledgeDocument) => canEdit || reviewStatus !== "published";

/** The version that the member sees unless they choose another. */
export const newestRevision = (document: KnowledgeDocument): number =>
  (seesDrafts(document) ? undefined : document.publishedRevision) ?? document.revision;

/** Nothing when it is the one that the member sees anyway. */
export const earlierRevision = (document: KnowledgeDocument, cited: number): number | undefined =>
  seesDrafts(document) && cited > 0 && cited < document.revision ? cited : undefined;
