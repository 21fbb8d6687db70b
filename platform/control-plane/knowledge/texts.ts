/*
 * Creates, reads, edits and compares the texts of knowledge documents, and copies them to a
 * personal wiki. Both ways of writing go through `recordText`, which stores a file and then notes
 * it in a transaction; the document is handed to the processor only after that. Reading checks the
 * caller's rights first, finds the file of a revision and decodes or extracts its text. Files take
 * time to read and write, so some checks are repeated after the wait.
 */
import { hash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { MAX_TEXT_BYTES, MAX_TEXT_LENGTH } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type {
  KnowledgeChanges,
  KnowledgeText,
  KnowledgeWikiPage,
} from "@corvane/client-sdk/knowledge/records.ts";
import { MAX_WIKI_BODY_LENGTH } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { extractDocument, extractNote } from "../documents/text/extraction.ts";
import { contentPath } from "../files/contentStore.ts";
import { deleteFile, storeFile } from "../files/fileStore.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { addPersonalWikiPage } from "../personalWiki/personalWiki.ts";
import { documentRights, requireDocument } from "./access.ts";
import { latestOf } from "./editions.ts";
import { requireReadableRevision } from "./previews.ts";
import { documentProcessor } from "./processor.ts";
import { FILE_OWNER, revisionFile } from "./revisions.ts";
import { accessDenied, conflict, documents, requireRowVersion, type StoredDocument } from "./store.ts";
import { addVersion, createDocument, requireTarget } from "./uploads.ts";
import { documentView, isPlainText } from "./views.ts";

/** Names that files can have everywhere. */
const fileNameOf = (title: string, extension: string) =>
  `${title
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .trim()
    .slice(0, 100)
    .toWellFormed()}.${extension}`;

/** Stores the text and makes `record` note it. Without a note of it, nobody would ever delete it. */
async function recordText(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  fileName: string,
  text: string,
  record: (file: FileRecord) => StoredDocument,
): Promise<StoredDocument> {
  // The limit is on encoded bytes, not characters: "é" is one character but two bytes in UTF-8.
  const content = Buffer.from(text);
  if (content.length > MAX_TEXT_BYTES) throw new ApiError(413, "uploadSizeError");
  const mediaType = fileName.endsWith(".txt") ? "text/plain" : "text/markdown";
  // A new document has no record yet at this point, so the file gets an owner id of its own. What
  // ties it to a document is the note that `record` makes.
  const owner = { type: FILE_OWNER, id: newId() };
  const file = await storeFile(plane, caller, owner, { fileName, mediaType, content });
  try {
    return plane.transaction(() => record(file));
  } catch (failure) {
    // The file was stored before the transaction began, so a rollback doesn't remove it.
    deleteFile(plane, file);
    throw failure;
  }
}

export async function createText(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: {
    readonly id?: string | undefined;
    readonly libraryId: string;
    readonly folderId: string | null;
    readonly title: string;
    readonly text: string;
    readonly format: "md" | "txt";
  },
): Promise<StoredDocument> {
  requireTarget(plane, caller, request.libraryId, false);
  const { id } = request;
  // A caller that sends its own id can repeat the request: the second attempt finds the document
  // of the first and returns it, without storing or enqueueing anything. Title and text aren't
  // compared.
  const earlier = id && documents.find(plane, caller, id);
  if (earlier) {
    if (earlier.ownerId === caller.actorId && earlier.deletedAt === null) return earlier;
    throw conflict();
  }
  // Only the file name is cleaned, while the document keeps the title as given: "Q1/Q2" as "md" is
  // stored as "Q1 Q2.md".
  const fileName = fileNameOf(request.title, request.format);
  const document = await recordText(plane, caller, fileName, request.text, (file) => {
    // Checked again because the library, the folder or the caller's rights may have changed while
    // the file was being stored. The first check spares storing a file that would be refused
    // anyway.
    requireTarget(plane, caller, request.libraryId, false);
    return createDocument(plane, caller, file, request);
  });
  // Comes after the transaction, so the processor never gets a document that was rolled back.
  plane.service(documentProcessor).enqueue(document);
  return document;
}

export async function readContent(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
  asked: number | undefined,
): Promise<KnowledgeText> {
  const document = requireDocument(plane, caller, documentId);
  const revision = requireReadableRevision(plane, caller, document, asked);
  const file = revisionFile(plane, document, revision);
  // Judged by the file of the revision being read, since the document's own fields may describe
  // another one.
  if (!isPlainText({ mediaType: file.mediaType, byteSize: file.length }))
    throw new ApiError(409, "textUnavailable");
  const text = decodeText(await readFile(contentPath(plane, file.id)));
  // This version was read before the file, so a change made meanwhile shows up as an older row
  // version when the text is saved.
  return { text, mediaType: file.mediaType, revision, rowVersion: document.version };
}

export async function saveContent(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
  { rowVersion, text }: { readonly rowVersion: number; readonly text: string },
): Promise<StoredDocument> {
  const document = requireDocument(plane, caller, documentId, "edit");
  if (!isPlainText(document)) throw new ApiError(409, "textUnavailable");
  if (document.version !== rowVersion) {
    // The response to the first attempt may have got lost.
    const isSaved = revisionFile(plane, document, document.revision).sha256 === hash("sha256", text);
    // The newest file already has exactly this text, so a repeated save makes no second revision.
    if (isSaved) return document;
    // Refuses an outdated save before a file is stored. `addVersion` gets the caller's row version
    // again, as the document can change during the storing.
    requireRowVersion(document, rowVersion);
  }
  const next = await recordText(plane, caller, document.fileName, text, (file) =>
    addVersion(plane, caller, { id: document.id, rowVersion }, file),
  );
  plane.service(documentProcessor).enqueue(next);
  return next;
}

async function plainText(
  plane: ControlPlane,
  document: StoredDocument,
  revision: number,
  signal: AbortSignal,
  extract = extractDocument,
) {
  const { id, mediaType } = revisionFile(plane, document, revision);
  const result = await extract({ content: contentPath(plane, id), mediaType }, signal);
  // Null means that no text could be extracted, which callers must tell apart from a text that is
  // empty.
  return "text" in result ? result.text.toWellFormed() : null;
}

/**
 * Cutting can split a surrogate pair, so the repair comes after it. With a limit of 3, "ab😀" would
 * end in half an emoji, which becomes the replacement character.
 */
const comparable = (text: string | null) => text && text.slice(0, MAX_TEXT_LENGTH).toWellFormed();

/** The texts that a reviewer compares: what readers see now, and what they would see then. */
export async function changesOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
): Promise<KnowledgeChanges> {
  const document = requireDocument(plane, caller, documentId, "draft");
  const { publishedRevision, revision } = document;
  // A document that was never published has null on the published side, and then only the
  // submitted text is extracted.
  const [published, submitted] = await Promise.all([
    publishedRevision === null ? null : plainText(plane, document, publishedRevision, caller.signal),
    plainText(plane, document, revision, caller.signal),
  ]);
  // The right to see drafts may have ended during the extraction, so it is checked again before
  // the texts go out.
  if (!documentRights(plane, caller, document).draft) throw accessDenied();
  // `isCut` measures the full texts, because those from `comparable` are never longer than the
  // limit.
  return {
    document: documentView(plane, caller)(document),
    published: comparable(published),
    submitted: comparable(submitted),
    isCut: [published, submitted].some((text) => text !== null && text.length > MAX_TEXT_LENGTH),
  };
}

/** Of these files, those that have been replaced in the documents that they are of, with the time of that. */
export function findReplacedFiles(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  fileIds: readonly string[],
): ReadonlyMap<string, string> {
  if (fileIds.length === 0) return new Map();
  // DISTINCT gives one row for a file that several revisions of a document share. The ids travel
  // as one JSON value, so the statement stays the same however many there are.
  const revisions = plane.sql.all`SELECT DISTINCT document_id AS documentId, file_id AS fileId
    FROM knowledge_revisions WHERE workspace_id = ${caller.workspaceId}
      AND file_id IN (SELECT value FROM json_each(${JSON.stringify(fileIds)}))`;
  return new Map(
    revisions.flatMap(({ documentId, fileId }) => {
      const document = documents.find(plane, caller, String(documentId));
      if (!document) return [];
      // Some are replaced by being added again, as another document.
      const latest = latestOf(plane, caller, document);
      if (latest.deletedAt !== null) return [];
      // Readers see the published revision, or the newest if none is published. If revision 2 is
      // published, the file of revision 1 counts as replaced, but a waiting revision 3 doesn't yet
      // make that of 2 replaced.
      const shown = revisionFile(plane, latest, latest.publishedRevision ?? latest.revision);
      return shown.id === fileId ? [] : [[String(fileId), latest.updatedAt] as const];
    }),
  );
}

/** Copies a document's text into the member's personal wiki, where nobody else sees it. */
export async function addWikiPage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
): Promise<KnowledgeWikiPage> {
  const document = requireDocument(plane, caller, documentId);
  const revision = requireReadableRevision(plane, caller, document, undefined);
  const file = revisionFile(plane, document, revision);
  const bodyMarkdown = await plainText(plane, document, revision, caller.signal, extractNote);
  if (bodyMarkdown === null) throw new ApiError(409, "textUnavailable");
  // Refused instead of cut as in `changesOf`, since a shortened copy would lose text without a
  // sign of it.
  if (bodyMarkdown.length > MAX_WIKI_BODY_LENGTH) throw new ApiError(413, "uploadSizeError");
  const { title } = document;
  // File id, name and media type come from the same revision as the text, so the page's source
  // matches its body.
  const page = addPersonalWikiPage(plane, caller, {
    fileId: file.id,
    title,
    summary: "",
    bodyMarkdown,
    sourceName: file.fileName,
    mediaType: file.mediaType,
    status: "READY",
  });
  return { id: page.id, title, updatedAt: page.updatedAt };
}
