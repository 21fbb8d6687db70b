/*
 * Decides what a member may do with knowledge libraries and their documents. Rights to a library
 * follow from the workspace role and the library's lists of people; rights to a document build on
 * those and add ownership and shares. The require functions turn missing rights into errors, and
 * readableDocuments states the reading rule once more as SQL for whole lists. A change to who may
 * read a document therefore has to be made in both forms, or lists and single documents will
 * disagree.
 */
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { hasRole } from "../workspaces/membership.ts";
import { accessDenied, documents, libraries, notFound, type Library, type StoredDocument } from "./store.ts";

/** Who asks. An agent asks in its member's name. */
export type Reader = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId" | "role">;

export interface LibraryRights {
  readonly read: boolean;
  readonly contribute: boolean;
  readonly review: boolean;
  readonly manage: boolean;
  /** Changes others' documents, too. */
  readonly edit: boolean;
}

/**
 * Administrators have every right, whatever the lists say. For others a list entry gives reading,
 * but changing anything also takes the role of a member: a VIEWER among the editors reads the
 * library and can't contribute to it.
 */
export function libraryRights(
  { actorId, role }: Pick<Reader, "actorId" | "role">,
  library: Library,
): LibraryRights {
  const { visibility, readerIds, editorIds, reviewerIds } = library;
  const manage = hasRole(role, "ADMIN");
  const isOpen = visibility === "workspace";
  const isEditor = editorIds.includes(actorId);
  const read = manage || isOpen || isEditor || readerIds.includes(actorId) || reviewerIds.includes(actorId);
  const writes = hasRole(role, "MEMBER");
  // Naming editors narrows an open library: with an empty editor list each member contributes,
  // with one editor listed only that editor and administrators do.
  return {
    read,
    manage,
    contribute: manage || (writes && (isEditor || (isOpen && editorIds.length === 0))),
    review: manage || (writes && reviewerIds.includes(actorId)),
    edit: manage || (writes && isEditor),
  };
}

/** To those who may not read it, a library doesn't exist. */
export function requireLibrary(
  plane: ControlPlane,
  reader: Reader,
  id: string,
  right: keyof LibraryRights = "read",
): Library {
  const library = libraries.get(plane, reader, id);
  const rights = libraryRights(reader, library);
  // Reading is tested first, so that a refusal doesn't reveal a library that the reader may not
  // know of.
  if (!rights.read) throw notFound();
  if (!rights[right]) throw accessDenied();
  return library;
}

export interface DocumentRights {
  readonly read: boolean;
  /** Sees the newest version, published or not. */
  readonly draft: boolean;
  readonly edit: boolean;
  readonly review: boolean;
  readonly manage: boolean;
  readonly own: boolean;
  /** Deletes and restores it. */
  readonly remove: boolean;
}

const NONE: DocumentRights = {
  read: false,
  draft: false,
  edit: false,
  review: false,
  manage: false,
  own: false,
  remove: false,
};

/**
 * A caller that has the library at hand can pass it and save the lookup. Deletion isn't considered
 * here; requireDocument checks it.
 */
export function documentRights(
  plane: ControlPlane,
  reader: Reader,
  document: StoredDocument,
  library = document.libraryId === PERSONAL_LIBRARY
    ? undefined
    : libraries.find(plane, reader, document.libraryId),
): DocumentRights {
  const { workspaceId, actorId } = reader;
  const isOwner = document.ownerId === actorId;
  const share = plane.sql.get`SELECT can_edit FROM knowledge_shares
    WHERE workspace_id = ${workspaceId} AND document_id = ${document.id} AND actor_id = ${actorId}`;
  const isSharedForEditing = share?.["can_edit"] === 1;
  // In the personal library the workspace role counts for nothing, so even an administrator needs
  // a share. Sharing shows the newest version, and managing and removing stay with the owner.
  if (document.libraryId === PERSONAL_LIBRARY) {
    const read = isOwner || share !== undefined;
    const edit = isOwner || isSharedForEditing;
    return { ...NONE, read, draft: read, edit, manage: isOwner, own: isOwner, remove: isOwner };
  }
  if (!library) return NONE;
  const rights = libraryRights(reader, library);
  // Ownership lapses with the right to contribute: an owner who becomes a VIEWER can no longer
  // edit or remove the document, and in an open library sees it once it is published.
  const own = isOwner && rights.contribute;
  // Who has only been asked to work on it doesn't take it from the library.
  const remove = rights.edit || own;
  const edit = remove || (isSharedForEditing && hasRole(reader.role, "MEMBER"));
  // A share gives sight of drafts even without can_edit, and to a VIEWER as well.
  const draft = edit || rights.review || share !== undefined;
  return {
    read: draft || (rights.read && document.publishedRevision !== null),
    draft,
    edit,
    review: rights.review,
    manage: rights.manage,
    own,
    remove,
  };
}

/** The document, for who has this right. To those who may not read it, it doesn't exist. */
export function requireDocument(
  plane: ControlPlane,
  reader: Reader,
  id: string,
  right: keyof DocumentRights = "read",
): StoredDocument {
  const document = documents.get(plane, reader, id);
  const rights = documentRights(plane, reader, document);
  // A deleted document is not found for its owner either, whichever right is asked for.
  if (!rights.read || document.deletedAt !== null) throw notFound();
  if (!rights[right]) throw accessDenied();
  return document;
}

/** The version that the reader sees unless they name another. */
export const shownRevision = (document: StoredDocument, { draft }: DocumentRights): number =>
  draft ? document.revision : (document.publishedRevision ?? document.revision);

/**
 * Passes the whole list as one JSON parameter, so the query's text doesn't depend on its length.
 * An empty list matches nothing.
 */
const oneOf = (name: string, values: readonly string[]) =>
  fragment`${field(name)} IN (SELECT value FROM json_each(${JSON.stringify(values)}))`;

/** The same rules for a whole query over documents. */
export function readableDocuments(plane: ControlPlane, reader: Reader): Fragment {
  const { workspaceId, actorId } = reader;
  const all = libraries
    .list(plane, reader)
    .map((library) => ({ id: library.id, ...libraryRights(reader, library) }));
  const readable = all.filter(({ read }) => read).map(({ id }) => id);
  // Matches the draft right that comes from the library itself; drafts of one's own and shared
  // ones are covered by the last two conditions of the query.
  const withDrafts = all.filter(({ edit, review }) => edit || review).map(({ id }) => id);
  // The personal library is listed here alone, together with the owner condition, so that others'
  // personal documents need a share.
  const written = [PERSONAL_LIBRARY, ...all.filter(({ contribute }) => contribute).map(({ id }) => id)];
  return fragment`${field("deletedAt")} IS NULL AND (
    (${oneOf("libraryId", readable)} AND ${field("publishedRevision")} IS NOT NULL)
    OR ${oneOf("libraryId", withDrafts)}
    OR (${field("ownerId")} = ${actorId} AND ${oneOf("libraryId", written)})
    OR id IN (SELECT document_id FROM knowledge_shares
      WHERE knowledge_shares.workspace_id = ${workspaceId} AND knowledge_shares.actor_id = ${actorId}))`;
}
