/*
 * Keeps what members leave behind when they use the knowledge libraries: favourites, visits and
 * ratings of searches, with lists of them and of who contributed how much. Favourites and visits
 * are rows for a member and a document, and homeOf applies the reader's rights when it lists them,
 * so a document that is no longer readable drops out without its row being touched. A rating
 * belongs to a stored search of the same member. One with pictures comes through rateWithPictures,
 * which takes the form apart and hands over to rateSearch.
 */
import {
  type KnowledgeHome,
  type KnowledgeRating,
  type KnowledgeSearchFeedback,
} from "@corvane/client-sdk/knowledge/records.ts";
import { MAX_FEEDBACK_PICTURE_BYTES } from "@corvane/client-sdk/knowledge/feedbackForm.ts";
import { searchRating } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { storeFile } from "../files/fileStore.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { databaseReader } from "../storage/databaseReader.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../storage/paging.ts";
import { readableDocuments, requireDocument } from "./access.ts";
import { documents, invalidInput, notFound, type StoredDocument } from "./store.ts";
import { readForm } from "./uploads.ts";
import { actorOf, documentView } from "./views.ts";

const MAX_RECENT = 20;
/** People mark them one by one, and find them all in this list only. */
const MAX_FAVORITES = 500;
/**
 * Thirty days in milliseconds, the unit of plane.now().
 */
const SEARCH_RETENTION_MS = 30 * 24 * 60 * 60_000;
/**
 * The owner type under which the pictures of a rating are stored, together with the id of the
 * workspace.
 */
export const FEEDBACK_OWNER = "KNOWLEDGE_FEEDBACK";

export function homeOf(plane: ControlPlane, caller: WorkspaceCaller): KnowledgeHome {
  const view = documentView(plane, caller);
  const readable = readableDocuments(plane, caller);
  // Serves both tables, which have the same columns. In SQLite, CROSS JOIN fixes the order of the
  // loops: first the member's few marks, then their documents. The limit counts after the check
  // for readable documents, so unreadable ones don't use up places in the list.
  const listed = (table: Fragment, maximum: number) =>
    allRows(
      plane,
      fragment`SELECT data FROM ${table} AS marks CROSS JOIN knowledge_documents AS documents
          ON documents.workspace_id = marks.workspace_id AND documents.id = marks.document_id
        WHERE marks.workspace_id = ${caller.workspaceId} AND marks.actor_id = ${caller.actorId} AND (${readable})
        ORDER BY at DESC LIMIT ${maximum}`,
    ).map((row) => view(JSON.parse(row["data"] as string) as StoredDocument));
  return {
    favorites: listed(fragment`knowledge_favorites`, MAX_FAVORITES),
    recent: listed(fragment`knowledge_visits`, MAX_RECENT),
  };
}

export function setFavorite(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
  favorite: boolean,
): { favorite: boolean } {
  const { workspaceId, actorId } = caller;
  // Runs for removing as well as adding, so a member can't change the mark on a document that they
  // can't reach.
  const { id } = requireDocument(plane, caller, documentId);
  // Adding a favourite again is ignored and keeps the first row with its time, so the document
  // doesn't jump to the front of the list.
  if (favorite)
    plane.sql.run`INSERT OR IGNORE INTO knowledge_favorites (actor_id, at, workspace_id, document_id)
      VALUES (${actorId}, ${plane.now()}, ${workspaceId}, ${id})`;
  else
    plane.sql.run`DELETE FROM knowledge_favorites
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND document_id = ${id}`;
  return { favorite };
}

/**
 * Unlike a favourite, a repeated visit replaces its row. The new time moves the document to the
 * front of the recent ones. The document isn't checked here; homeOf does that when it lists the
 * visits.
 */
export function noteVisit(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  documentId: string,
): void {
  plane.sql.run`INSERT OR REPLACE INTO knowledge_visits (actor_id, at, workspace_id, document_id)
    VALUES (${actorId}, ${plane.now()}, ${workspaceId}, ${documentId})`;
}

export interface Picture {
  readonly fileName: string;
  readonly mediaType: string;
  readonly content: Uint8Array;
}

/** Rating the same result of a search again replaces the rating. */
export async function rateSearch(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  {
    searchSession,
    documentId,
    rating,
    comment = "",
  }: {
    readonly searchSession: string;
    /**
     * Without a document, the rating is for the search as a whole.
     */
    readonly documentId?: string | undefined;
    readonly rating: KnowledgeRating;
    readonly comment?: string | undefined;
  },
  pictures: readonly Picture[] = [],
): Promise<{ id: string }> {
  const { workspaceId, actorId } = caller;
  // Finds the caller's own searches alone. Another member's search, and one that forgetSearches
  // has removed, both end in notFound.
  const search = plane.sql.get`SELECT query FROM knowledge_searches
    WHERE id = ${searchSession} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  if (!search) throw notFound();
  if (documentId !== undefined) requireDocument(plane, caller, documentId);
  const id = newId();
  const fileIds: string[] = [];
  // The pictures are stored one after another before the row, which keeps their order. If one
  // fails, no rating is written that would name a missing file.
  for (const picture of pictures)
    fileIds.push((await storeFile(plane, caller, { type: FEEDBACK_OWNER, id: workspaceId }, picture)).id);
  // The query is copied into the rating, because the stored search is deleted after its thirty
  // days while the rating remains. A rating that replaces another one gets a new id.
  plane.sql.run`INSERT OR REPLACE INTO knowledge_feedback
      (id, workspace_id, actor_id, search_id, document_id, query, rating, comment, file_ids, at)
    VALUES (${id}, ${workspaceId}, ${actorId}, ${searchSession}, ${documentId ?? null}, ${search["query"] as string},
      ${rating}, ${comment}, ${JSON.stringify(fileIds)}, ${new Date(plane.now()).toISOString()})`;
  return { id };
}

/** The form that the client makes of a rating with pictures. */
export async function rateWithPictures(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  contentType: string,
  content: AsyncIterable<Uint8Array>,
): Promise<{ id: string }> {
  const { fields, received } = await readForm(contentType, content, async (_name, file, about) => {
    const parts: Uint8Array[] = [];
    let length = 0;
    for await (const part of file) {
      length += part.length;
      // Compared while the parts come in, so a picture that is too large is refused without being
      // read to its end.
      if (length > MAX_FEEDBACK_PICTURE_BYTES) throw new ApiError(413, "uploadSizeError");
      parts.push(part);
    }
    if (!isSafePreviewMediaType("IMAGE", about.mediaType)) throw new ApiError(415, "uploadTypeError");
    return { ...about, content: Buffer.concat(parts) };
  });
  // The rating itself is JSON in the field "feedback". Anything that doesn't fit the schema is
  // refused before a picture is stored.
  const rating = tryParse(searchRating, parseJson(fields.get("feedback") ?? ""));
  if (!rating) throw invalidInput();
  return rateSearch(plane, caller, rating, received);
}

export function listFeedback(plane: ControlPlane, caller: WorkspaceCaller, request: NumberedPageRequest) {
  const page = pageByNumber(
    plane,
    fragment`SELECT * FROM knowledge_feedback WHERE workspace_id = ${caller.workspaceId} ORDER BY position DESC`,
    request,
  );
  return {
    ...page,
    items: page.items.map((row): KnowledgeSearchFeedback => {
      // A rating of a whole search has null here, which turns into a text that is no document's
      // id. As with a document that is gone, the entry then comes without one.
      const document = documents.find(plane, caller, String(row["document_id"]));
      return {
        id: row["id"] as string,
        query: row["query"] as string,
        rating: row["rating"] as KnowledgeRating,
        comment: row["comment"] as string,
        ...(document && { document: { id: document.id, title: document.title } }),
        actor: actorOf(plane, caller, row["actor_id"] as string),
        pictures: JSON.parse(row["file_ids"] as string) as string[],
        createdAt: row["at"] as string,
      };
    }),
  };
}

export async function listContributions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: NumberedPageRequest,
) {
  // Counts the documents of each owner outside the personal library that aren't deleted. count()
  // skips null, so "published" holds just those that have a published revision. Owners with equal
  // counts are sorted by id, which keeps the pages steady.
  const page = await plane.service(databaseReader).page(
    fragment`SELECT data ->> 'ownerId' AS owner, count(*) AS documents, max(data ->> 'createdAt') AS last,
        count(data ->> 'publishedRevision') AS published
      FROM knowledge_documents
      WHERE workspace_id = ${caller.workspaceId} AND data ->> '$.libraryId' <> 'personal' AND data ->> 'deletedAt' IS NULL
      GROUP BY owner ORDER BY documents DESC, owner`,
    request,
  );
  return {
    ...page,
    items: page.items.map((row) => ({
      actor: actorOf(plane, caller, row["owner"] as string),
      documents: row["documents"] as number,
      published: row["published"] as number,
      lastAt: row["last"] as string,
    })),
  };
}

/** Searches are kept only as long as somebody may still rate them. */
export function forgetSearches({ sql, now }: ControlPlane): void {
  // After this, rateSearch answers notFound for the deleted searches. A search that is exactly
  // thirty days old still stays.
  sql.run`DELETE FROM knowledge_searches WHERE at < ${now() - SEARCH_RETENTION_MS}`;
}

export const MAX_PICTURE_BYTES = MAX_FEEDBACK_PICTURE_BYTES;
