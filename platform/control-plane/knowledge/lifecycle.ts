/*
 * Carries out what a member asks to be done with a document: review and publication, metadata and
 * moves, restoring earlier versions, processing and deletion. In one transaction, changeDocument
 * loads the document, checks its row version and the caller's rights, has changeOf work out a
 * partial set of fields and stores them. History, review notices, the title index and the audit
 * log then follow from the stored result. Background processing is enqueued after the transaction.
 * The remaining functions tell reviewers and authors what concerns them and answer questions about
 * a document's review.
 */
import type { KnowledgeActionInput } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { staysPublishedIn } from "@corvane/client-sdk/knowledge/documentState.ts";
import {
  KNOWLEDGE_ACTIONS,
  PERSONAL_LIBRARY,
  type KnowledgeAction,
} from "@corvane/client-sdk/knowledge/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { documentRights, libraryRights, requireDocument, requireLibrary } from "./access.ts";
import { requireFolder } from "./folders.ts";
import { noticeOf } from "./notices.ts";
import { indexTitle } from "./passages.ts";
import { documentProcessor } from "./processor.ts";
import {
  addRevision,
  initialStatus,
  lastDecidedBy,
  noteHistory,
  revisionFile,
  fileFields,
  unprocessed,
} from "./revisions.ts";
import type { DocumentReviews } from "./services.ts";
import {
  accessDenied,
  documents,
  invalidInput,
  libraries,
  requireRowVersion,
  type DocumentFields,
  type Library,
  type StoredDocument,
} from "./store.ts";
import { actorOf, allowedActions, reviewersFor } from "./views.ts";

type Change = Partial<DocumentFields>;

/**
 * Actions without an entry leave no audit record.
 */
const AUDITED: Partial<Record<KnowledgeAction, string>> = {
  approve: "knowledge-document.published",
  unpublish: "knowledge-document.unpublished",
  delete: "knowledge-document.deleted",
};

/**
 * The revision is part of the key, so a review belongs to one version: revisions 3 and 4 of the
 * same document have separate notices.
 */
const reviewKey = ({ id, revision }: StoredDocument) => `knowledge-review:${id}:${revision}`;

/** Nobody has to decide any more on the version that was submitted. */
export function endReview(
  plane: ControlPlane,
  { workspaceId }: WorkspaceCaller,
  submitted: StoredDocument,
): void {
  // This needs the document as it was before the change, because both its old status and its old
  // revision are used to find the notice.
  if (submitted.reviewStatus === "pending")
    plane.service(notifier).complete(workspaceId, reviewKey(submitted));
}

function notifyReviewers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  submitterId: string,
): void {
  const library = libraries.get(plane, caller, document.libraryId);
  const { displayName: name } = actorOf(plane, caller, submitterId);
  plane.service(notifier).notify({
    ...noticeOf(caller, document),
    recipientIds: reviewersFor(plane, caller, library, submitterId),
    kind: "ASSIGNMENT",
    title: (translate) => translate("knowledgeNotice.submitted", { name, title: document.title }),
    body: library.name,
    key: reviewKey(document),
  });
}

/** Call it when its reviewers change. Those who know of what waits there aren't told again. */
export function tellOfWaiting(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id: libraryId }: Library,
): void {
  // A deletion leaves the review status as it was, so deleted documents have to be excluded by
  // deletedAt.
  const where = { libraryId, reviewStatus: "pending", deletedAt: null } as const;
  for (const document of documents.list(plane, caller, { where }))
    notifyReviewers(plane, caller, document, document.submittedBy ?? document.ownerId);
}

function notifyAuthor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  text: "knowledgeNotice.published" | "knowledgeNotice.returned",
  note = "",
): void {
  // submittedBy is null after a move to another library, and then the owner counts as the author.
  const author = document.submittedBy ?? document.ownerId;
  if (author === caller.actorId) return;
  const notice = noticeOf(caller, document);
  plane.service(notifier).notify({
    ...notice,
    // They have waited for it.
    context: { ...notice.context, desktopEligible: true },
    recipientIds: [author],
    kind: "SUBSCRIPTION",
    title: (translate) => translate(text, { title: document.title }),
    body: note,
    completed: true,
  });
}

/** A member's own documents are nobody's to decide on. */
export const createDocumentReviews = (plane: ControlPlane): DocumentReviews => ({
  authorOf(scope, id) {
    const document = documents.find(plane, scope, id);
    return document && (document.submittedBy ?? document.ownerId);
  },
  isReadable(reader, id) {
    const document = documents.find(plane, reader, id);
    // For a missing document the left side is undefined, which isn't null, so it counts as
    // unreadable just like a deleted one.
    return document?.deletedAt === null && documentRights(plane, reader, document).read;
  },
  find(reader, id) {
    const document = documents.find(plane, reader, id);
    if (!document || document.deletedAt !== null || document.libraryId === PERSONAL_LIBRARY) return undefined;
    const { title, reviewStatus, reviewNote } = document;
    // Drafts, pending and withdrawn documents have no decision to report and give undefined, as do
    // documents that the reader may not read.
    if (!isOneOf(reviewStatus, ["published", "rejected"]) || !documentRights(plane, reader, document).read)
      return undefined;
    const decidedBy = lastDecidedBy(plane, document);
    return { title, published: reviewStatus === "published", note: reviewNote ?? "", decidedBy };
  },
});

/**
 * Both fields are set together, so the status can't say published while readers still get an
 * earlier revision.
 */
const published = ({ revision }: Pick<StoredDocument, "revision">) =>
  ({ reviewStatus: "published", publishedRevision: revision }) as const;

/** The key of its text. */
export const NOBODY_TO_REVIEW = "reviewerDraftSaved";

function submit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  note: string | undefined,
): Change {
  // The note is overwritten even when none is given, so the reason for an earlier rejection
  // doesn't stay on a new submission.
  const submission = { submittedBy: caller.actorId, reviewNote: note ?? null };
  const library = libraries.get(plane, caller, document.libraryId);
  const hasReviewers = reviewersFor(plane, caller, library, caller.actorId).length > 0;
  // Whoever may publish without a review isn't held up by there being nobody else.
  if (library.reviewerIds.length === 0 || (!hasReviewers && libraryRights(caller, library).manage))
    return { ...submission, ...published(document) };
  // The library names reviewers, but none of them can decide on this submission, and the caller
  // may not manage the library. A pending status would wait for nobody.
  if (!hasReviewers) throw new ApiError(409, NOBODY_TO_REVIEW);
  notifyReviewers(plane, caller, document, caller.actorId);
  return { ...submission, reviewStatus: "pending" };
}

function changeMetadata(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  { title, tags, libraryId = document.libraryId, folderId }: KnowledgeActionInput,
): Change {
  const moves = libraryId !== document.libraryId;
  const rights = documentRights(plane, caller, document);
  // Moving takes more than the right to change metadata: the owner or a manager must ask for it,
  // and they must be allowed to contribute to the target. Into the personal library a document
  // goes by its owner alone, so a manager can't put it there.
  if (moves) {
    if (!(rights.own || rights.manage)) throw accessDenied();
    if (libraryId !== PERSONAL_LIBRARY) requireLibrary(plane, caller, libraryId, "contribute");
    else if (document.ownerId !== caller.actorId) throw accessDenied();
  }
  const staysPublished = moves && staysPublishedIn(document, libraries.find(plane, caller, libraryId));
  // Undefined leaves the folder as it is, and null means no folder. A move that names no folder
  // clears it, because folders are looked up within one library.
  const folder = folderId === undefined && moves ? null : folderId;
  // Folders of a member's own are nobody else's business.
  if (folder !== undefined && libraryId === PERSONAL_LIBRARY && !rights.own) throw accessDenied();
  // Fields that weren't asked for are left out, so the update keeps their values. Tags given here
  // count as reviewed, and the processor then no longer replaces them. If the target lets a moved
  // document stay published, one at revision 3 with 3 published remains so. At revision 4 with 3
  // published, publishedRevision isn't cleared, and the status is the initial one for revision 4
  // in the new library.
  return {
    ...(title !== undefined && { title }),
    ...(tags && { tags: [...new Set(tags)], tagsReviewed: true }),
    ...(folder !== undefined && { folderId: requireFolder(plane, caller, libraryId, folder) }),
    ...(moves && {
      libraryId,
      ...(!staysPublished && { publishedRevision: null }),
      submittedBy: null,
      ...(staysPublished && document.publishedRevision === document.revision
        ? { reviewStatus: "published" as const }
        : initialStatus(libraryId, document.revision)),
    }),
  };
}

function restoreVersion(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  earlier: number | undefined,
): Change {
  // Restoring adds a version instead of going back: revision 2 of a document at 5 becomes revision
  // 6 with the file of 2. A missing number is refused, as is the current revision or a later one.
  if (earlier === undefined || earlier >= document.revision) throw invalidInput();
  const file = revisionFile(plane, document, earlier);
  const revision = document.revision + 1;
  addRevision(plane, caller, document.id, revision, file.id);
  return { ...fileFields(file), revision, ...initialStatus(document.libraryId, revision), ...unprocessed };
}

/** The change that an action makes. It runs inside the transaction. */
function changeOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  action: KnowledgeAction,
  input: KnowledgeActionInput,
): Change {
  const { note } = input;
  switch (action) {
    case "submit":
      return submit(plane, caller, document, note);
    case "withdraw":
      // publishedRevision isn't touched, so a version that was published earlier stays so while
      // the newer one is withdrawn.
      return { reviewStatus: "withdrawn" };
    case "reopen":
      return { reviewStatus: "draft" };
    case "approve":
      notifyAuthor(plane, caller, document, "knowledgeNotice.published");
      return { ...published(document), reviewNote: note ?? null };
    case "reject":
      // An empty note counts as none. The check comes before the notice, so a refused rejection
      // doesn't reach the author.
      if (!note) throw new ApiError(400, "reasonRequired");
      notifyAuthor(plane, caller, document, "knowledgeNotice.returned", note);
      return { reviewStatus: "rejected", reviewNote: note };
    case "unpublish":
      return { publishedRevision: null, reviewStatus: "withdrawn" };
    case "metadata":
      return changeMetadata(plane, caller, document, input);
    case "restore-version":
      return restoreVersion(plane, caller, document, input.revision);
    case "process":
      return unprocessed;
    case "delete":
      // The row stays and is marked as deleted, which is why lookups here test deletedAt.
      return { deletedAt: new Date(plane.now()).toISOString(), deletedBy: caller.actorId };
  }
}

export function changeDocument(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  asked: string,
  input: KnowledgeActionInput,
): StoredDocument {
  if (!isOneOf(asked, KNOWLEDGE_ACTIONS)) throw invalidInput();
  const changed = plane.transaction(() => {
    const document = requireDocument(plane, caller, id);
    // The row version and the rights are checked before changeOf runs, because that already sends
    // notices and adds revisions.
    requireRowVersion(document, input.rowVersion);
    if (!allowedActions(caller, document, documentRights(plane, caller, document)).includes(asked))
      throw accessDenied();
    const change = changeOf(plane, caller, document, asked, input);
    const next = documents.update(
      plane,
      caller,
      { id: document.id, tag: null, eventType: "KnowledgeDocumentChanged" },
      change,
    );
    noteHistory(plane, caller, next, asked, input.note);
    // A deleted document can still have the status pending, so its deletion is tested separately.
    if (next.reviewStatus !== "pending" || next.deletedAt !== null) endReview(plane, caller, document);
    if (asked === "metadata") indexTitle(plane, next);
    // A submission can be published at once when no review is needed. It is then logged in the
    // same way as an approval.
    const isPublished = asked === "submit" && next.reviewStatus === "published";
    const audited = isPublished ? AUDITED.approve : AUDITED[asked];
    if (audited !== undefined && document.libraryId !== PERSONAL_LIBRARY)
      recordAudit(plane, caller, {
        action: audited,
        targetType: "knowledge-document",
        targetId: next.id,
        targetDisplayName: next.title,
      });
    return next;
  });
  // This stands outside the transaction, so the job isn't started for a change that failed. It
  // tests the stored state and not the action, so a new title for a document that is still queued
  // enqueues it as well.
  if (changed.processing === "queued") plane.service(documentProcessor).enqueue(changed);
  return changed;
}
