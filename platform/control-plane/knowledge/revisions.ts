import { KNOWLEDGE_FILE_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import {
  PERSONAL_LIBRARY,
  type KnowledgeDocumentKind,
  type KnowledgeLifecycleEvent,
  type KnowledgeRevision,
} from "@corvane/client-sdk/knowledge/records.ts";
import { deleteFile, findFile } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import type { Reader } from "./access.ts";
import { documents, notFound, type DocumentFields, type StoredDocument } from "./store.ts";
import { actorOf } from "./views.ts";

export const FILE_OWNER = "KNOWLEDGE_DOCUMENT";

export const extensionOf = (fileName: string): string =>
  /\.([a-z0-9]{1,10})$/i.exec(fileName)?.[1]?.toLowerCase() ?? "";

const KINDS: readonly (readonly [KnowledgeDocumentKind, RegExp])[] = [
  ["document", /^(?:docx?|epub)$/],
  ["sheet", /^(?:xlsx?|csv)$/],
  ["slides", /^pptx?$/],
  ["pdf", /^pdf$/],
  ["image", /^(?:png|jpe?g|gif|webp|bmp)$/],
  ["audio", /^(?:mp3|wav|m4a|aac|ogg|flac)$/],
  ["video", /^(?:mp4|mov|webm)$/],
];

const MEDIA_TYPES = new Map<string, string>([
  ["m4a", "audio/mp4"],
  ["mov", "video/mp4"],
  ["ogg", "audio/ogg"],
]);

/** What a file is goes by its name: uploads say nothing else that could be trusted. */
export const mediaTypeOf = (fileName: string): string => {
  const extension = extensionOf(fileName);
  return (
    MEDIA_TYPES.get(extension) ?? KNOWLEDGE_FILE_TYPES.get(extension) ?? attachmentUploadMediaType(fileName)
  );
};

/** The fields that a file gives its document. */
export const fileFields = ({ fileName, mediaType, length }: FileRecord) => {
  const extension = extensionOf(fileName);
  return {
    fileName,
    extension,
    mediaType,
    byteSize: length,
    kind: KINDS.find(([, pattern]) => pattern.test(extension))?.[0] ?? ("text" as const),
  };
};

/** Where the text of a new version stands. */
export const unprocessed = {
  processing: "queued",
  parseFailure: null,
  speechStatus: null,
  aiTagStatus: "pending",
} as const satisfies Partial<DocumentFields>;

export function addRevision(
  plane: ControlPlane,
  { workspaceId, actorId }: Reader,
  documentId: string,
  revision: number,
  fileId: string,
): void {
  plane.sql
    .run`INSERT INTO knowledge_revisions (revision, file_id, author_id, created_at, workspace_id, document_id)
    VALUES (${revision}, ${fileId}, ${actorId}, ${new Date(plane.now()).toISOString()}, ${workspaceId}, ${documentId})`;
}

export function noteHistory(
  plane: ControlPlane,
  { workspaceId, actorId }: Reader,
  { id, revision }: Pick<StoredDocument, "id" | "revision">,
  action: KnowledgeLifecycleEvent["action"],
  note?: string,
): void {
  plane.sql
    .run`INSERT INTO knowledge_history (action, revision, actor_id, note, at, workspace_id, document_id)
    VALUES (${action}, ${revision}, ${actorId}, ${note ?? null}, ${new Date(plane.now()).toISOString()}, ${workspaceId}, ${id})`;
}

/** The file of one version. */
export function revisionFile(
  plane: ControlPlane,
  { workspaceId, id }: StoredDocument,
  revision: number,
): FileRecord {
  const row = plane.sql.get`SELECT file_id FROM knowledge_revisions
    WHERE workspace_id = ${workspaceId} AND document_id = ${id} AND revision = ${revision}`;
  const file = row && findFile(plane, row["file_id"] as string);
  if (!file) throw notFound();
  return file;
}

export const listRevisions = (
  plane: ControlPlane,
  reader: Reader,
  { id }: StoredDocument,
): KnowledgeRevision[] =>
  plane.sql.all`SELECT revision, author_id, knowledge_revisions.created_at AS at, file_name, length
    FROM knowledge_revisions JOIN files ON files.id = file_id
    WHERE knowledge_revisions.workspace_id = ${reader.workspaceId} AND document_id = ${id}
    ORDER BY revision DESC`.map((row) => ({
    revision: row["revision"] as number,
    fileName: row["file_name"] as string,
    byteSize: row["length"] as number,
    author: actorOf(plane, reader, row["author_id"] as string),
    createdAt: row["at"] as string,
  }));

export const listHistory = (
  plane: ControlPlane,
  reader: Reader,
  { id }: StoredDocument,
): KnowledgeLifecycleEvent[] =>
  plane.sql.all`SELECT * FROM knowledge_history
    WHERE workspace_id = ${reader.workspaceId} AND document_id = ${id} ORDER BY position DESC LIMIT 200`.map(
    (row) => ({
      action: row["action"] as KnowledgeLifecycleEvent["action"],
      revision: row["revision"] as number,
      actor: actorOf(plane, reader, row["actor_id"] as string),
      note: (row["note"] as string | null) ?? undefined,
      at: row["at"] as string,
    }),
  );

/** Who has last published or returned it. */
export const lastDecidedBy = (
  { sql }: ControlPlane,
  { workspaceId, id }: StoredDocument,
): string | undefined =>
  sql.get`SELECT actor_id FROM knowledge_history WHERE workspace_id = ${workspaceId} AND document_id = ${id}
    AND action IN ('submit', 'approve', 'reject') ORDER BY position DESC LIMIT 1`?.["actor_id"] as
    | string
    | undefined;

/** Where the newest version of a document stands before anybody has decided on it. */
export const initialStatus = (libraryId: string, revision: number) =>
  libraryId === PERSONAL_LIBRARY
    ? ({ reviewStatus: "published", publishedRevision: revision } as const)
    : ({ reviewStatus: "draft" } as const);

/** Deletes a document for good, with the files of all its versions. */
export function discardDocument(plane: ControlPlane, reader: Reader, document: StoredDocument): void {
  const rows = plane.sql.all`SELECT DISTINCT file_id FROM knowledge_revisions
    WHERE workspace_id = ${reader.workspaceId} AND document_id = ${document.id}`;
  documents.remove(plane, reader, {
    id: document.id,
    tag: null,
    eventType: "KnowledgeDocumentDiscarded",
  });
  for (const row of rows) {
    const file = findFile(plane, row["file_id"] as string);
    if (file) deleteFile(plane, file);
  }
}
