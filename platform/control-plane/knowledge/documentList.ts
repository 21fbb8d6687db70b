/*
 * Lists knowledge documents by page, with filters and a sort order taken from a request. The
 * filters become SQL fragments, which readDocuments joins with the workspace and the reader's
 * rights before a database reader fetches the page. Other callers can bring a filter and order of
 * their own, and the rights still apply. The rows hold documents as JSON, which listDocuments
 * finally turns into views for the reader.
 */
import {
  DOCUMENT_KINDS,
  DOCUMENT_SORTS,
  REVIEW_STATUSES,
  type KnowledgeDocument,
  type KnowledgeDocumentQuery,
  type KnowledgePage,
} from "@corvane/client-sdk/knowledge/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../module.ts";
import { databaseReader } from "../storage/databaseReader.ts";
import { fragment, joinFragments, type Fragment, type Row } from "../storage/fragments.ts";
import { parseCount, type NumberedPage, type NumberedPageRequest } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { readableDocuments, type Reader } from "./access.ts";
import { foldersOf, withSubfolders } from "./folders.ts";
import type { StoredDocument } from "./store.ts";
import { documentView } from "./views.ts";

const DAY_MS = 24 * 60 * 60_000;

/** What a worker knows, as a condition on documents. */
export type DocumentFilter = Fragment;

/**
 * A condition that is true for every row. It also starts the list in filtersOf, which thus has
 * something to join when no filter is given.
 */
export const ANY: DocumentFilter = fragment`1`;

/** The filters of a page's request. */
export function filtersOf(
  plane: ControlPlane,
  reader: Reader,
  given: {
    readonly libraryId?: string | undefined;
    readonly folderId?: string | undefined;
    readonly kind?: string | undefined;
    readonly updatedWithinDays?: string | undefined;
  },
): Fragment {
  const { libraryId, folderId, kind } = given;
  const days = parseCount(given.updatedWithinDays, "updatedWithinDays");
  const conditions = [ANY];
  if (libraryId) conditions.push(fragment`${field("libraryId")} = ${libraryId}`);
  // Asks for ownership as well, so that personal documents others have shared with the reader stay
  // out of this list.
  if (libraryId === "personal") conditions.push(fragment`${field("ownerId")} = ${reader.actorId}`);
  if (folderId === "none") conditions.push(fragment`${field("folderId")} IS NULL`);
  else if (folderId && libraryId) {
    // A folder brings its subfolders along. It counts only together with a library, whose folders
    // are needed to find them; without one the folder is ignored.
    const ids = JSON.stringify(withSubfolders(foldersOf(plane, reader, libraryId), folderId));
    conditions.push(fragment`${field("folderId")} IN (SELECT value FROM json_each(${ids}))`);
  }
  // An unknown kind is left out of the conditions instead of failing the request.
  if (isOneOf(kind, DOCUMENT_KINDS)) conditions.push(fragment`${field("kind")} = ${kind}`);
  if (days > 0) {
    // With 7 days this is the moment 168 hours ago. The comparison is one of text, which follows
    // time because ISO strings in UTC sort by date.
    const since = new Date(plane.now() - days * DAY_MS).toISOString();
    conditions.push(fragment`${field("updatedAt")} >= ${since}`);
  }
  return joinFragments(conditions, " AND ");
}

export const toDocument = (row: Row) => JSON.parse(row["data"] as string) as StoredDocument;

/** A page of what the reader may see. A thread reads it, as a library may hold many thousands. */
export async function readDocuments(
  plane: ControlPlane,
  reader: Reader,
  filter: DocumentFilter,
  order: Fragment,
  request: NumberedPageRequest,
): Promise<NumberedPage<StoredDocument>> {
  // The parentheses keep an OR within the filter from reaching past the workspace and the reader's
  // rights.
  const page = await plane.service(databaseReader).page(
    fragment`SELECT data FROM knowledge_documents
      WHERE workspace_id = ${reader.workspaceId} AND (${readableDocuments(plane, reader)}) AND (${filter})
      ORDER BY ${order}`,
    request,
  );
  return { ...page, items: page.items.map(toDocument) };
}

/**
 * The request merely picks one of these keys, so its text doesn't become part of the SQL.
 */
const SORT_KEYS = {
  updated: field("updatedAt"),
  title: fragment`without_accents(lower(${field("title")}))`,
  size: field("byteSize"),
};

export async function listDocuments(
  plane: ControlPlane,
  reader: Reader,
  request: NumberedPageRequest & { readonly [Name in keyof KnowledgeDocumentQuery]?: string | undefined },
): Promise<KnowledgePage<KnowledgeDocument>> {
  const { query = "", reviewStatus, sort, ascending } = request;
  const conditions = [filtersOf(plane, reader, request)];
  if (query !== "") conditions.push(fragment`holds_words(${field("title")}, ${query})`);
  if (isOneOf(reviewStatus, REVIEW_STATUSES))
    conditions.push(fragment`${field("reviewStatus")} = ${reviewStatus}`);
  const key = SORT_KEYS[isOneOf(sort, DOCUMENT_SORTS) ? sort : "updated"];
  // Anything but the text "true" sorts descending, also a missing value.
  const direction = ascending === "true" ? fragment`ASC` : fragment`DESC`;
  // Position breaks ties, so documents with the same title or size keep a settled order from page
  // to page.
  const found = await readDocuments(
    plane,
    reader,
    joinFragments(conditions, " AND "),
    fragment`${key} ${direction}, position DESC`,
    request,
  );
  return { ...found, items: found.items.map(documentView(plane, reader)) };
}
