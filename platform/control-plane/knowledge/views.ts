/*
 * Turns stored documents and libraries into the records that one reader gets to see. The reader's
 * rights shape the result: they decide which actions are offered, whether the review state shows,
 * and which documents a library counts. documentView returns a function for the rows of one list;
 * names, libraries and folders that it has looked up stay in its closure, so changes made
 * afterwards don't show through the same function. Nothing is written here.
 */
import { MAX_TEXT_BYTES } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import {
  PERSONAL_LIBRARY,
  type KnowledgeAction,
  type KnowledgeActor,
  type KnowledgeDocument,
  type KnowledgeLibrary,
} from "@corvane/client-sdk/knowledge/records.ts";
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { documentRights, libraryRights, type DocumentRights, type Reader } from "./access.ts";
import { folderPath } from "./folders.ts";
import { documents, folders, libraries, type Library, type StoredDocument } from "./store.ts";

/** A member who has left has no name here any more. */
export const actorOf = (plane: ControlPlane, { workspaceId }: Reader, id: string): KnowledgeActor => ({
  id,
  displayName: findAppearance(plane, workspaceId, id)?.displayName ?? "",
});

/** Remembers what a lookup found, for the rows of one list. */
export function remembered<Value>(find: (id: string) => Value): (id: string) => Value {
  const found = new Map<string, Value>();
  return (id) => {
    // Asks `has` instead of testing the value, because `undefined` can be a result too, as for a
    // library that isn't found, and would otherwise be looked up again for each row.
    const value = found.has(id) ? (found.get(id) as Value) : find(id);
    found.set(id, value);
    return value;
  };
}

/** Those who can decide on a document: nobody reviews what they have submitted themselves. */
export const reviewersFor = (
  plane: ControlPlane,
  { workspaceId }: Reader,
  library: Library,
  submitterId: string,
): string[] =>
  library.reviewerIds.filter(
    (id) => id !== submitterId && findAppearance(plane, workspaceId, id) !== undefined,
  );

export function allowedActions(
  { actorId }: Reader,
  document: StoredDocument,
  rights: DocumentRights,
): KnowledgeAction[] {
  const { reviewStatus, revision, libraryId, publishedRevision, submittedBy } = document;
  const inLibrary = libraryId !== PERSONAL_LIBRARY;
  // A reviewer can't decide on their own submission unless they also manage the library. If `a`
  // submitted it, `a` needs both rights.review and rights.manage, while `b` needs just
  // rights.review.
  const decides =
    inLibrary && reviewStatus === "pending" && rights.review && (rights.manage || submittedBy !== actorId);
  // The order here is the order of the result, and several can hold at once: a rejected document
  // in a shared library offers its editor submit, reopen, metadata and process, and from revision
  // 2 on restore-version.
  const actions: readonly (readonly [KnowledgeAction, boolean])[] = [
    ["submit", inLibrary && rights.edit && ["draft", "rejected", "withdrawn"].includes(reviewStatus)],
    ["withdraw", inLibrary && rights.edit && reviewStatus === "pending"],
    ["reopen", inLibrary && rights.edit && ["rejected", "withdrawn"].includes(reviewStatus)],
    ["approve", decides],
    ["reject", decides],
    ["unpublish", inLibrary && rights.review && publishedRevision !== null],
    ["metadata", rights.edit],
    ["restore-version", rights.edit && revision > 1],
    ["process", rights.edit],
    ["delete", rights.remove],
  ];
  return actions.filter(([, isAllowed]) => isAllowed).map(([action]) => action);
}

type TextFile = Pick<StoredDocument, "mediaType" | "byteSize">;

/** Whether it is shown as it is, and not by the passages that were read from it. */
export const isPlainText = ({ mediaType, byteSize }: TextFile): boolean =>
  ["text/markdown", "text/plain"].includes(mediaType) && byteSize <= 1024 * 1024;

/**
 * Two limits apply, the 1 MiB of isPlainText and MAX_TEXT_BYTES, so the smaller one decides.
 */
const isEditableText = (file: TextFile): boolean => isPlainText(file) && file.byteSize <= MAX_TEXT_BYTES;

/** Returns the function that shows a document to this reader. */
export function documentView(
  plane: ControlPlane,
  reader: Reader,
): (document: StoredDocument) => KnowledgeDocument {
  const { workspaceId, actorId } = reader;
  // These lookups are shared by the documents shown through one returned function. Fifty documents
  // of one library read that library once, while rights and the favorite are worked out for each
  // document.
  const nameOf = remembered((id) => actorOf(plane, reader, id));
  const libraryOf = remembered((id) => libraries.find(plane, reader, id));
  const foldersOf = remembered(
    (libraryId) =>
      new Map(folders.list(plane, reader, { where: { libraryId } }).map((folder) => [folder.id, folder])),
  );
  return (document) => {
    const { id, libraryId, folderId, processing, parseFailure, revision, parsedRevision } = document;
    // Also undefined when the library isn't found; libraryName is then empty, and the folder path
    // depends on rights.own alone.
    const library = libraryId === PERSONAL_LIBRARY ? undefined : libraryOf(libraryId);
    const rights = documentRights(plane, reader, document, library);
    const favorite = plane.sql.get`SELECT 1 FROM knowledge_favorites
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND document_id = ${id}`;
    // Asks about the current revision, whereas keywordReady accepts an earlier one: parsedRevision
    // 2 with revision 3 gives `pending` but keywordReady true. A parse failure shows as `failed`
    // in either case.
    const isParsed = parsedRevision === revision;
    return {
      id,
      libraryId,
      libraryName: library?.name ?? "",
      folderId,
      // Others don't see how somebody keeps their own documents.
      folderPath: library || rights.own ? folderPath(foldersOf(libraryId), folderId) : [],
      owner: nameOf(document.ownerId),
      title: document.title,
      fileName: document.fileName,
      extension: document.extension,
      kind: document.kind,
      mediaType: document.mediaType,
      byteSize: document.byteSize,
      rowVersion: document.version,
      revision,
      parsedRevision: parsedRevision ?? undefined,
      publishedRevision: document.publishedRevision ?? undefined,
      // Readers have nothing to do with what is being worked on.
      reviewStatus: rights.draft ? document.reviewStatus : "published",
      reviewNote: (rights.draft && document.reviewNote) || undefined,
      processing: processing ?? undefined,
      indexing: { keywordReady: parsedRevision !== null },
      fileMeta: {
        parseStatus: parseFailure !== null ? "failed" : isParsed ? "ready" : "pending",
        failure: parseFailure ?? undefined,
      },
      speechStatus: document.speechStatus ?? undefined,
      aiTagStatus: document.aiTagStatus,
      tags: document.tags,
      tagsReviewed: document.tagsReviewed,
      favorite: favorite !== undefined,
      actions: allowedActions(reader, document, rights),
      canEdit: rights.edit,
      canShare: rights.edit,
      textEditable: rights.edit && isEditableText(document),
      createdAt: document.createdAt,
      updatedAt: document.updatedAt,
    };
  };
}

export function libraryView(plane: ControlPlane, reader: Reader, library: Library): KnowledgeLibrary {
  const rights = libraryRights(reader, library);
  // Taken out by name so that the spread below doesn't pass the tenant and workspace on to the
  // reader.
  const { maximumFileMb, tenantId: _tenant, workspaceId: _workspace, ...fields } = library;
  // Deleted documents don't count. Somebody who can neither edit nor review gets the published
  // ones and their own: of 10 documents with 4 unpublished, one of them theirs, they are told 7.
  return {
    ...fields,
    maximumFileMb: maximumFileMb ?? undefined,
    documentCount: documents.count(plane, reader, {
      where: { libraryId: library.id, deletedAt: null },
      // Readers aren't told of what isn't published.
      ...(!(rights.edit || rights.review) && {
        filter: fragment`(${field("publishedRevision")} IS NOT NULL OR ${field("ownerId")} = ${reader.actorId})`,
      }),
    }),
    canContribute: rights.contribute,
    canManage: rights.manage,
  };
}
