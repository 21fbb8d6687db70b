import { isRecord } from "../validation/values.ts";
import type { KnowledgeCenterClient } from "./client.ts";
import { PERSONAL_LIBRARY, type KnowledgeDocument, type KnowledgeLibrary } from "./records.ts";

const isUnderWay = (value: unknown) => value === "queued" || value === "processing";

/** Whether the record, or one of a list, still changes on the server, so that it has to be read again. */
export function isKnowledgeProcessing(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { items, reviewStatus, processing, aiTagStatus, tagsReviewed, revision, parsedRevision, indexing } =
    value;
  if (Array.isArray(items) && items.some(isKnowledgeProcessing)) return true;
  if (reviewStatus === "withdrawn") return false;
  if (isUnderWay(processing)) return true;
  const isTagging = aiTagStatus === "pending" || aiTagStatus === "processing";
  const hasUnreadableVersion =
    processing === "failed" &&
    revision !== undefined &&
    parsedRevision !== undefined &&
    revision !== parsedRevision;
  if (
    isTagging &&
    tagsReviewed !== true &&
    (reviewStatus === undefined || reviewStatus === "pending") &&
    !hasUnreadableVersion
  )
    return true;
  if (!isRecord(indexing) || indexing["keywordReady"] !== true) return false;
  const { status, images } = indexing;
  return isUnderWay(status) || status === "failed" || (isRecord(images) && Number(images["pending"]) > 0);
}

/** Whether a document that moves to this library can be read there at once. Otherwise it is a draft again. */
export const staysPublishedIn = (
  { libraryId, publishedRevision }: { libraryId: string; publishedRevision?: number | null | undefined },
  library: Pick<KnowledgeLibrary, "id" | "reviewerIds"> | undefined,
): boolean =>
  library !== undefined &&
  libraryId !== PERSONAL_LIBRARY &&
  (libraryId === library.id || library.reviewerIds.length === 0) &&
  typeof publishedRevision === "number";

/** The text key of a document's tags, below "knowledgeCenter.". */
export function aiTagStatusKey({
  tagsReviewed,
  aiTagStatus,
  fileMeta,
  reviewStatus,
  indexing,
}: Pick<KnowledgeDocument, "tagsReviewed" | "aiTagStatus" | "fileMeta" | "reviewStatus" | "indexing">) {
  if (tagsReviewed) return "aiTagsReviewed";
  if (aiTagStatus === "unavailable") return "aiTagsUnavailable";
  if (aiTagStatus === "completed") return "aiTagsCompleted";
  if (aiTagStatus === "processing") return "aiTagsProcessing";
  if (aiTagStatus === "failed") return "aiTagsFailed";
  if (aiTagStatus === "skipped") return "aiTagsSkipped";
  if (!indexing.keywordReady) return fileMeta.parseStatus === "failed" ? "aiTagsFailed" : "aiTagsPending";
  if (["draft", "rejected", "withdrawn"].includes(reviewStatus)) return "aiTagsAwaitingSubmission";
  return reviewStatus === "pending" ? "aiTagsQueued" : "aiTagsNotAnalyzed";
}

/** The text key of what is wrong with a library's reviewers; nothing if they can review in it. */
export async function validateLibraryReviewers(
  { api }: Pick<KnowledgeCenterClient, "api">,
  reviewerIds: readonly string[],
  { visibility, readerIds, editorIds }: Pick<KnowledgeLibrary, "visibility" | "readerIds" | "editorIds">,
  strict: boolean,
): Promise<"libraryReviewerRequired" | "libraryReviewerInvalid" | undefined> {
  if (reviewerIds.length === 0) return "libraryReviewerRequired";
  const { items } = await api.listKnowledgeMembers({ view: "reviewerMemberships", actorIds: reviewerIds });
  const allowed = items.filter(
    ({ id }) => visibility === "workspace" || readerIds.includes(id) || editorIds.includes(id),
  );
  if (allowed.length === 0) return "libraryReviewerRequired";
  return strict && allowed.length < reviewerIds.length ? "libraryReviewerInvalid" : undefined;
}
