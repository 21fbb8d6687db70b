import { editionsOf } from "../documents/text/editions.ts";
import type { ControlPlane } from "../module.ts";
import { databaseReader } from "../storage/databaseReader.ts";
import { fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { readableDocuments, type Reader } from "./access.ts";
import { ANY, type DocumentFilter } from "./documentList.ts";
import { foldersOf, folderPath } from "./folders.ts";
import { documents, libraries, type StoredDocument } from "./store.ts";
import { remembered } from "./views.ts";

/** The documents with these, and files that were added again since, under their names and to their folders. */
export function besides(given: readonly Pick<StoredDocument, "libraryId" | "folderId" | "fileName">[]) {
  const places = given.map(
    ({ libraryId, folderId, fileName }) => `${libraryId}/${folderId ?? ""}/${fileName}`,
  );
  return fragment`${field("libraryId")} || '/' || ifnull(${field("folderId")}, '') || '/' || ${field("fileName")}
    IN (SELECT value FROM json_each(${JSON.stringify(places)}))`;
}

/** Of the document and those as which its file was added again, the one whose version is the newest. */
export function latestOf(
  plane: ControlPlane,
  reader: Reader,
  document: StoredDocument,
  filter = ANY,
): StoredDocument {
  const among = fragment`(${readableDocuments(plane, reader)}) AND (${filter}) AND ${besides([document])}`;
  const storedAt = ({ id, publishedRevision, revision }: StoredDocument) => {
    const row = plane.sql
      .get`SELECT created_at FROM knowledge_revisions WHERE workspace_id = ${reader.workspaceId}
      AND document_id = ${id} AND revision = ${publishedRevision ?? revision}`;
    return Date.parse(String(row?.["created_at"]));
  };
  const found = documents.list(plane, reader, { where: { title: document.title }, filter: among });
  return found.toSorted((one, other) => storedAt(one) - storedAt(other)).at(-1) ?? document;
}

/** When each document with one of these titles was stored and, where several that may be found have it, which edition it is. */
export async function readEditions(
  plane: ControlPlane,
  reader: Reader,
  titles: readonly string[],
  filter: DocumentFilter,
): Promise<ReadonlyMap<string, string>> {
  const rows = await plane.service(databaseReader).all(
    fragment`SELECT id, ${field("title")} AS title, ${field("libraryId")} AS library, ${field("folderId")} AS folder, (
        SELECT created_at FROM knowledge_revisions AS revisions
        WHERE revisions.workspace_id = ${reader.workspaceId} AND revisions.document_id = knowledge_documents.id
          AND revisions.revision = ifnull(${field("publishedRevision")}, ${field("revision")})) AS stored_at
      FROM (SELECT DISTINCT value AS wanted FROM json_each(${JSON.stringify(titles)}))
      CROSS JOIN knowledge_documents ON workspace_id = ${reader.workspaceId} AND ${field("title")} = wanted
      WHERE (${readableDocuments(plane, reader)}) AND (${filter})
      ORDER BY stored_at, position`,
  );
  // Others' own folders aren't among them.
  const libraryOf = remembered((id) => ({
    name: libraries.find(plane, reader, id)?.name ?? "the user's own documents",
    folders: new Map(foldersOf(plane, reader, id).map((folder) => [folder.id, folder])),
  }));
  return editionsOf(
    rows.map((row) => {
      const { name, folders } = libraryOf(row["library"] as string);
      return {
        id: row["id"] as string,
        title: row["title"] as string,
        storedAt: row["stored_at"] as string,
        place: [name, ...folderPath(folders, row["folder"] as string | null)].join("/"),
      };
    }),
  );
}
