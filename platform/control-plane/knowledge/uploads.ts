/*
 * Takes uploaded files in and makes documents of them, in two steps that can lie up to a day
 * apart. The first streams a file into storage and records it in knowledge_uploads under a source
 * id; the second, importSources, takes that id and makes a new document or a new version. The row
 * links the two: it ties the file to one workspace, member and library, and its document_id tells
 * whether the file belongs to a document yet. Rights are checked again at import, as they can
 * change in between. Sources without a document are removed by discardSources or, once expired, by
 * dropExpiredSources.
 */
import {
  PERSONAL_LIBRARY,
  type KnowledgeImportResult,
  type KnowledgeSourceRecord,
} from "@corvane/client-sdk/knowledge/records.ts";
import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isOneOf, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import busboy from "busboy";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { Content } from "../files/contentStore.ts";
import { deleteFile, findFile, requireContentAllowed, storeFile } from "../files/fileStore.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { redactionVersion } from "../desensitization/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireDocument, requireLibrary } from "./access.ts";
import { requireFolder } from "./folders.ts";
import { changeDocument, endReview, NOBODY_TO_REVIEW } from "./lifecycle.ts";
import { indexTitle } from "./passages.ts";
import { documentProcessor } from "./processor.ts";
import {
  addRevision,
  extensionOf,
  FILE_OWNER,
  fileFields,
  initialStatus,
  mediaTypeOf,
  noteHistory,
  unprocessed,
} from "./revisions.ts";
import { maximumBytes } from "./settings.ts";
import { redeemSourceToken } from "./tickets.ts";
import { documents, invalidInput, requireRowVersion, settings, type StoredDocument } from "./store.ts";

const SOURCE_LIFETIME_MS = 24 * 60 * 60_000;
const MEBIBYTE = 1024 * 1024;
const MAX_TITLE_LENGTH = 200;
const MAX_NAME_LENGTH = 255;

/** `maintenance` publishes without a review, which is for those who manage the library. */
export function requireTarget(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  libraryId: string,
  maintenance: boolean,
): number | undefined {
  // A personal library is let through without a lookup and sets no limit of its own, so the
  // settings alone decide the size.
  if (libraryId === PERSONAL_LIBRARY) return undefined;
  const library = requireLibrary(plane, caller, libraryId, maintenance ? "manage" : "contribute");
  // Undefined means that the library sets no limit. A library set to 20 gives 20 × 1,048,576 =
  // 20,971,520 bytes.
  return library.maximumFileMb === null ? undefined : library.maximumFileMb * MEBIBYTE;
}

/** macOS names files with accents and syllables in parts, by which nobody would find them. */
const titleOf = (fileName: string) =>
  toPlainText(fileName.normalize())
    .replace(/(?<=.)\.[a-z0-9]{1,10}$/i, "")
    .trim()
    .slice(0, MAX_TITLE_LENGTH)
    .toWellFormed() || "—";

const sourceOf = ({ fileName, length, mediaType }: FileRecord, sourceId: string, expires: number) =>
  ({
    sourceId,
    title: titleOf(fileName),
    fileName,
    byteSize: length,
    mediaType,
    expiresAt: new Date(expires).toISOString(),
  }) satisfies KnowledgeSourceRecord;

/** Stores a file as it arrives. What exceeds its limit is refused before the rest of it is read. */
export async function receiveSource(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  target: { readonly libraryId: string; readonly maintenance: boolean },
  givenName: string,
  content: Content,
  announcedLength?: number,
): Promise<KnowledgeSourceRecord> {
  const { libraryId, maintenance } = target;
  const ownLimit = requireTarget(plane, caller, libraryId, maintenance);
  // Drops a folder path in front of the name: `C:\scans\plan.pdf` becomes `plan.pdf`. Of a longer
  // name the last 255 characters stay, because the extension checked below is at the end. The cut
  // can split a surrogate pair, which toWellFormed replaces.
  const fileName = givenName
    .replace(/^.*[/\\]/s, "")
    .slice(-MAX_NAME_LENGTH)
    .toWellFormed();
  const extension = extensionOf(fileName);
  const values = settings.read(plane, caller, caller.workspaceId);
  if (!values.allowedExtensions.includes(extension)) throw new ApiError(415, "uploadTypeError");
  requireAllowed(plane, caller, { capability: "file.upload", resourceType: "file", resourceId: fileName });
  // The stricter limit wins, so a library can lower what the settings allow but not raise it: 50
  // MiB in the settings and 20 MiB in the library give 20 MiB.
  const maximum = Math.min(maximumBytes(values, fileName, extension), ownLimit ?? Infinity);
  const tooLarge = () => new ApiError(413, "uploadSizeError");
  if (announcedLength === 0) throw new ApiError(422, "uploadEmptyError");
  if (announcedLength !== undefined && announcedLength > maximum) throw tooLarge();
  // Counts while storeFile reads. The size check precedes the yield, so the chunk that crosses the
  // limit isn't handed on. Emptiness and a difference from the announced length show only at the
  // end, where throwing keeps a cut-off transfer from ending like a complete one.
  async function* limited() {
    let length = 0;
    for await (const chunk of content) {
      length += chunk.length;
      if (length > maximum) throw tooLarge();
      yield chunk;
    }
    if (length === 0) throw new ApiError(422, "uploadEmptyError");
    if (announcedLength !== undefined && length !== announcedLength) throw invalidInput();
  }
  const sourceId = newId();
  const file = await storeFile(
    plane,
    caller,
    { type: FILE_OWNER, id: sourceId },
    { fileName, mediaType: mediaTypeOf(fileName), content: limited() },
  );
  const expires = plane.now() + SOURCE_LIFETIME_MS;
  // From here on a failure has to delete the stored file, since without a row neither
  // discardSources nor dropExpiredSources would find it.
  try {
    requireContentAllowed(plane, caller, file);
    // A large file takes long enough for the right to have gone.
    requireTarget(plane, caller, libraryId, maintenance);
    plane.sql.run`INSERT INTO knowledge_uploads (id, workspace_id, actor_id, library_id, file_id, expires)
      VALUES (${sourceId}, ${caller.workspaceId}, ${caller.actorId}, ${libraryId}, ${file.id}, ${expires})`;
  } catch (failure) {
    deleteFile(plane, file);
    throw failure;
  }
  return sourceOf(file, sourceId, expires);
}

/**
 * Reads a form. The fields before a file are known when `receive` gets it, so that it can refuse the file
 * without reading it.
 */
export async function readForm<Received>(
  contentType: string,
  content: AsyncIterable<Uint8Array>,
  receive: (
    name: string,
    file: AsyncIterable<Uint8Array>,
    about: { readonly fileName: string; readonly mediaType: string },
    fields: ReadonlyMap<string, string>,
  ) => Promise<Received>,
): Promise<{ readonly fields: ReadonlyMap<string, string>; readonly received: readonly Received[] }> {
  const fields = new Map<string, string>();
  const receiving: Promise<Received>[] = [];
  let parser: busboy.Busboy;
  try {
    parser = busboy({
      headers: { "content-type": contentType },
      defParamCharset: "utf8",
      limits: { fields: 20, fieldSize: 64 * 1024, files: 4 },
    });
  } catch {
    throw invalidInput();
  }
  parser.on("field", (name, value) => fields.set(name, value));
  parser.on("file", (name, file, { filename = "", mimeType }) => {
    const about = { fileName: filename, mediaType: mimeType };
    // Whoever reads it hears of its errors; it may also end before that.
    file.on("error", () => undefined);
    // Starting inside `then` turns even an immediate throw of `receive` into a rejection, which
    // destroys the parser below instead of escaping from the event handler.
    const received = Promise.resolve().then(() => receive(name, file, about, fields));
    receiving.push(received);
    // The rest of the form can only arrive once the file has been taken away.
    received.catch((failure: Error) => parser.destroy(failure));
  });
  try {
    await pipeline(Readable.from(content, { objectMode: false }), parser);
  } catch (failure) {
    // Waits until the receivers have stopped, so that none is still storing or cleaning up when
    // the caller gets the error. allSettled doesn't throw, so the failure reported stays the one
    // that ended the pipeline.
    await Promise.allSettled(receiving);
    throw failure instanceof ApiError ? failure : invalidInput();
  }
  return { fields, received: await Promise.all(receiving) };
}

/** The form of a file and of what it was made of. Its last fields come after the file. */
export async function uploadFile(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  contentType: string,
  content: AsyncIterable<Uint8Array>,
): Promise<KnowledgeSourceRecord> {
  const { fields, received } = await readForm(contentType, content, (name, file, { fileName }, before) => {
    const [libraryId, maintenance] = [before.get("libraryId"), before.get("maintenance")];
    if (name !== "file" || !libraryId || !isOneOf(maintenance, ["true", "false"])) throw invalidInput();
    const target = { libraryId, maintenance: maintenance === "true" };
    return receiveSource(plane, caller, target, fileName, file);
  });
  // By now each received file has been stored as a source. A second file is therefore refused
  // inside the `try`, where the failure discards them all, and not before it.
  const [source, ...others] = received;
  if (!source) throw invalidInput();
  try {
    if (others.length > 0) throw invalidInput();
    const token = fields.get("sourceToken");
    if (token) redeemSourceToken(plane, caller, fields.get("libraryId") ?? "", token);
    // Compared as text, because form fields are strings, and after storing, so that a change
    // during the upload is noticed too. Without `tenantVersion` the comparison has no effect; with
    // it, one differing reader is enough for the 409.
    const version = fields.get("tenantVersion");
    const isCurrent = plane.services(redactionVersion).every((read) => String(read(caller)) === version);
    if (version !== undefined && !isCurrent) throw new ApiError(409, "sourcePrivacyChanged");
    return source;
  } catch (failure) {
    discardSources(
      plane,
      caller,
      received.map(({ sourceId }) => sourceId),
    );
    throw failure;
  }
}

/**
 * Somebody else's source, an expired one and one whose file is gone give the same 404, so the
 * answer doesn't tell them apart. Whether it was already imported is for importedBefore to say.
 */
function takeSource(plane: ControlPlane, caller: WorkspaceCaller, sourceId: string, libraryId: string) {
  const row = plane.sql.get`SELECT library_id, file_id FROM knowledge_uploads WHERE id = ${sourceId}
    AND workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId} AND expires > ${plane.now()}`;
  const file = row && findFile(plane, row["file_id"] as string);
  if (!file) throw new ApiError(404, "previewExpired");
  // Its limits were another library's.
  if (row["library_id"] !== libraryId) throw new ApiError(409, "uploadTargetChanged");
  return file;
}

/** The document that an earlier request, whose response may have got lost, has made of the source. */
function importedBefore({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller, sourceId: string) {
  // Expiry isn't asked about, so a repeated request gets its document for as long as the row
  // exists. No row and a null document_id both give undefined, and takeSource then decides.
  const row = sql.get`SELECT document_id FROM knowledge_uploads
    WHERE id = ${sourceId} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  return (row?.["document_id"] as string | null | undefined) ?? undefined;
}

const blank = {
  submittedBy: null,
  reviewNote: null,
  parsedRevision: null,
  publishedRevision: null,
  tags: [],
  tagsReviewed: false,
  deletedAt: null,
  deletedBy: null,
  ...unprocessed,
} as const;

/** Makes a document of a stored file. Call it inside a transaction, and `documentProcessor` after it. */
export function createDocument(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  file: FileRecord,
  {
    id,
    libraryId,
    folderId,
    title = titleOf(file.fileName),
  }: {
    readonly id?: string | undefined;
    readonly libraryId: string;
    readonly folderId: string | null;
    readonly title?: string | undefined;
  },
): StoredDocument {
  // Later entries win, so initialStatus replaces blank values of the same name. requireFolder runs
  // while the object is built, so a folder it refuses stops the call before anything is written.
  const fields = {
    ...blank,
    ...fileFields(file),
    libraryId,
    folderId: requireFolder(plane, caller, libraryId, folderId),
    ownerId: caller.actorId,
    title,
    revision: 1,
    ...initialStatus(libraryId, 1),
  };
  const document = documents.create(plane, caller, "KnowledgeDocumentCreated", fields, id);
  addRevision(plane, caller, document.id, 1, file.id);
  noteHistory(plane, caller, document, "create");
  indexTitle(plane, document);
  return document;
}

/** Stores another file as the newest version. Call it inside a transaction. */
export function addVersion(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, rowVersion }: { readonly id: string; readonly rowVersion: number },
  file: FileRecord,
): StoredDocument {
  const document = requireDocument(plane, caller, id, "edit");
  requireRowVersion(document, rowVersion);
  const revision = document.revision + 1;
  addRevision(plane, caller, id, revision, file.id);
  const next = documents.update(
    plane,
    caller,
    { id, tag: null, eventType: "KnowledgeDocumentChanged" },
    {
      ...fileFields(file),
      revision,
      submittedBy: null,
      reviewNote: null,
      ...initialStatus(document.libraryId, revision),
      ...unprocessed,
    },
  );
  noteHistory(plane, caller, next, "edit");
  // Gets the document from before the update, because the update has already reset its submission.
  endReview(plane, caller, document);
  return next;
}

interface ImportRequest {
  readonly libraryId: string;
  readonly folderId: string | null;
  readonly maintenance: boolean;
  readonly submit: boolean;
  readonly items: readonly {
    readonly sourceId: string;
    readonly title?: string | undefined;
    readonly replaces?: { readonly id: string; readonly rowVersion: number } | undefined;
  }[];
}

/** Publishes a new document, or hands it to the reviewers. True if nobody could decide on it. */
export function settle(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  document: StoredDocument,
  { maintenance, submit }: Pick<ImportRequest, "maintenance" | "submit">,
): boolean {
  if (document.libraryId === PERSONAL_LIBRARY) return false;
  if (maintenance) {
    const write = { id: document.id, tag: null, eventType: "KnowledgeDocumentChanged" };
    // The caller may already be in a transaction, as importSources is; this one keeps status,
    // history and audit together for others.
    plane.transaction(() => {
      documents.update(plane, caller, write, {
        reviewStatus: "published",
        publishedRevision: document.revision,
        submittedBy: caller.actorId,
      });
      noteHistory(plane, caller, document, "approve");
      recordAudit(plane, caller, {
        action: "knowledge-document.published",
        targetType: "knowledge-document",
        targetId: document.id,
        targetDisplayName: document.title,
      });
    });
    return false;
  }
  if (!submit) return false;
  try {
    const { version: rowVersion } = documents.get(plane, caller, document.id);
    changeDocument(plane, caller, document.id, "submit", { rowVersion });
    return false;
  } catch (failure) {
    // Lack of a reviewer doesn't fail the import. Returning instead of throwing lets the
    // surrounding transaction commit, so the document is kept without being submitted, and
    // importSources reports it as reviewerRequired.
    if (failure instanceof ApiError && failure.message === NOBODY_TO_REVIEW) return true;
    throw failure;
  }
}

/**
 * Gives each item its own transaction, so that one refused item lands in `failed` while the others
 * are kept. The checks on the library and folder concern the whole request and throw before the
 * first item is touched.
 */
export function importSources(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: ImportRequest,
): KnowledgeImportResult {
  const { libraryId, folderId, maintenance } = request;
  requireTarget(plane, caller, libraryId, maintenance);
  requireFolder(plane, caller, libraryId, folderId);
  const saved: KnowledgeImportResult["saved"][number][] = [];
  const failed: KnowledgeImportResult["failed"][number][] = [];
  for (const { sourceId, title, replaces } of request.items) {
    try {
      const earlier = importedBefore(plane, caller, sourceId);
      if (earlier !== undefined) {
        saved.push({ sourceId, documentId: earlier, reviewerRequired: false });
        continue;
      }
      const { document, reviewerRequired } = plane.transaction(() => {
        const file = takeSource(plane, caller, sourceId, libraryId);
        const made = replaces
          ? addVersion(plane, caller, replaces, file)
          : createDocument(plane, caller, file, { libraryId, folderId, title });
        // `replaces` names a document by its id, which may lie in another library than the one
        // checked above. Throwing here also rolls back the version just added.
        if (made.libraryId !== libraryId) throw new ApiError(409, "uploadTargetChanged");
        // From now on importedBefore answers a repeated request, and discardSources and
        // dropExpiredSources leave the file to its document.
        plane.sql.run`UPDATE knowledge_uploads SET document_id = ${made.id} WHERE id = ${sourceId}`;
        return { document: made, reviewerRequired: settle(plane, caller, made, request) };
      });
      // Comes after the transaction, so that the processor isn't given a document that could still
      // be rolled back.
      plane.service(documentProcessor).enqueue(document);
      saved.push({ sourceId, documentId: document.id, reviewerRequired });
    } catch (failure) {
      // Other errors end the whole call. Items committed before stay, and a repeated request finds
      // them through importedBefore.
      if (!(failure instanceof ApiError)) throw failure;
      failed.push({ sourceId, code: failure.message });
    }
  }
  return { saved, failed };
}

/**
 * Removes the caller's own sources that haven't become documents; other ids are passed over
 * without an error. The ids travel as one JSON parameter, and an empty list deletes nothing.
 */
export function discardSources(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  sourceIds: readonly string[],
): void {
  plane.transaction(() => {
    const rows = plane.sql.all`DELETE FROM knowledge_uploads
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
        AND id IN (SELECT value FROM json_each(${JSON.stringify(sourceIds)})) AND document_id IS NULL
      RETURNING file_id`;
    for (const row of rows) {
      const file = findFile(plane, row["file_id"] as string);
      if (file) deleteFile(plane, file);
    }
  });
}

/**
 * Works across workspaces, without a caller. `expires <= now` is the exact counterpart of `expires
 * > now` in takeSource, so a source that can still be imported isn't dropped.
 */
export function dropExpiredSources(plane: ControlPlane): void {
  const rows = plane.sql.all`DELETE FROM knowledge_uploads WHERE expires <= ${plane.now()}
    RETURNING file_id, document_id`;
  // An imported source loses just its row, because its file now belongs to a document.
  for (const row of rows.filter((each) => each["document_id"] === null)) {
    const file = findFile(plane, row["file_id"] as string);
    if (file) deleteFile(plane, file);
  }
}

/** A recording arrives as it is, with its length. */
export const receiveMedia = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  target: { readonly libraryId: string; readonly maintenance: boolean },
  fileName: string,
  length: string,
  content: Content,
): Promise<KnowledgeSourceRecord> => {
  // At most 15 digits keep the number exact, as 999999999999999 is below 2^53. A length of `0`
  // passes here and is refused as empty by receiveSource.
  if (knowledgeMediaMaximumBytes(fileName) === undefined || !/^\d{1,15}$/.test(length)) throw invalidInput();
  return receiveSource(plane, caller, target, fileName, content, Number(length));
};
