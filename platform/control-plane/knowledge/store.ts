/*
 * Defines how knowledge data is stored: the record tables, the errors that they share, the check
 * of row versions, and the migrations that build the schema. Libraries, folders and documents are
 * record tables, whose fields SQL reaches through the JSON column `data`. Revisions, history,
 * passages, shares and visits are plain tables that hang on a document and go with it. Because the
 * SQL here names JSON fields and tables as text, the types above it and the statements have to
 * change together.
 */
import type {
  LIBRARY_VISIBILITIES,
  KnowledgeDocumentKind,
  KnowledgeReviewStatus,
} from "@corvane/client-sdk/knowledge/records.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { rereadingMigrations } from "../documents/text/rereading.ts";
import { noteWordsOf } from "../documents/text/words.ts";
import type { StrandedWork } from "../memberships/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";
import { settingsTable } from "../storage/settings.ts";
import { hasStoppedWorking } from "../workspaces/membership.ts";
import { DEFAULT_SETTINGS } from "./settings.ts";

/** Pages have texts for these codes. */
export const notFound = () => new ApiError(404, "notFound");
export const accessDenied = () => new ApiError(403, "accessDenied");
export const conflict = () => new ApiError(409, "conflict");
export const invalidInput = () => new ApiError(400, "invalidInput");

/**
 * Gives the record tables the same codes as `notFound` and `conflict`, so callers see one kind of
 * error whether a table or other code raises it.
 */
const codes = { notFoundCode: "notFound", conflictCode: "conflict" };

export const settings = settingsTable({
  name: "knowledge_center_settings",
  aggregateType: "knowledge_settings",
  conflictCode: "conflict",
  defaults: DEFAULT_SETTINGS,
});

export interface LibraryFields {
  readonly name: string;
  readonly description: string;
  readonly visibility: (typeof LIBRARY_VISIBILITIES)[number];
  readonly readerIds: readonly string[];
  readonly editorIds: readonly string[];
  /**
   * `strandedReviews` reads this list in SQL as '$.reviewerIds', where the compiler can't notice a
   * new name.
   */
  readonly reviewerIds: readonly string[];
  readonly maximumFileMb: number | null;
}
export type Library = StoredRecord<LibraryFields>;

export const libraries = recordTable<LibraryFields>({
  name: "knowledge_libraries",
  aggregateType: "knowledge_library",
  ...codes,
});

export interface FolderFields {
  readonly libraryId: string;
  /** Only of a member's own folders. */
  readonly ownerId: string | null;
  readonly name: string;
  readonly parentId: string | null;
  /** Among the folders of the same parent. */
  readonly place: number;
}
export type Folder = StoredRecord<FolderFields>;

/**
 * Aims the events of a member's own folders and documents at that member, and leaves the others
 * without a target. The owner alone doesn't tell them apart, since documents in shared libraries
 * have an `ownerId` too, so the library is tested as well.
 */
const onlyOwner = ({ libraryId, ownerId }: { readonly libraryId: string; readonly ownerId: string | null }) =>
  libraryId === PERSONAL_LIBRARY && ownerId !== null ? { targetUserId: ownerId } : {};

export const folders = recordTable<FolderFields>({
  name: "knowledge_folders",
  aggregateType: "knowledge_folder",
  ...codes,
  event: onlyOwner,
});

type Work = "queued" | "processing" | "failed";

/**
 * The SQL and the indexes below use several of these names as JSON paths. Renaming such a field
 * leaves stored rows and indexes with the old name unless a migration changes them.
 */
export interface DocumentFields {
  readonly libraryId: string;
  readonly ownerId: string;
  readonly folderId: string | null;
  readonly title: string;
  readonly fileName: string;
  readonly extension: string;
  readonly kind: KnowledgeDocumentKind;
  readonly mediaType: string;
  readonly byteSize: number;
  /**
   * Numbers the document's files. It is not the record's own `version`, which `requireRowVersion`
   * compares.
   */
  readonly revision: number;
  readonly parsedRevision: number | null;
  /** What the library's readers see. Of a member's own document it is always the newest. */
  readonly publishedRevision: number | null;
  readonly reviewStatus: KnowledgeReviewStatus;
  readonly reviewNote: string | null;
  /**
   * While this is null, `strandedReviews` names the owner as the author.
   */
  readonly submittedBy: string | null;
  /**
   * Null when no processing is waiting, running or failed, which also keeps the document out of
   * the partial index `knowledge_documents_in_process`.
   */
  readonly processing: Work | null;
  /** The versions that processing has made, from the one that it found. Older documents lack it. */
  readonly processed?: { readonly from: number; readonly to: number };
  readonly parseFailure: string | null;
  readonly speechStatus: "ready" | "pending" | "failed" | "noSpeech" | "unavailable" | null;
  /**
   * Only "processing" is in the partial index for tagging, so a query for another status can't use
   * that index.
   */
  readonly aiTagStatus: "pending" | "processing" | "completed" | "failed" | "skipped" | "unavailable";
  readonly tags: readonly string[];
  readonly tagsReviewed: boolean;
  /**
   * Null while the document is in use. A deleted one keeps its row, so each query has to leave it
   * out itself where it isn't wanted.
   */
  readonly deletedAt: string | null;
  readonly deletedBy: string | null;
}
export type StoredDocument = StoredRecord<DocumentFields>;

export const documents = recordTable<DocumentFields>({
  name: "knowledge_documents",
  aggregateType: "knowledge_document",
  ...codes,
  event: onlyOwner,
});

/** Nobody of those who review its library can decide on it, and somebody of them has left. */
export const strandedReviews = (plane: ControlPlane): StrandedWork[] => {
  // Used twice in the query below. SQL resolves `reviewer` to the nearest alias, so within NOT
  // EXISTS it means the inner reviewer and outside it the joined one. Both aliases must therefore
  // keep this name.
  const cannotReview = hasStoppedWorking(fragment`document.workspace_id`, fragment`reviewer.value`);
  // Gives one row for each departed reviewer of a pending document, provided that no reviewer
  // remains who still works there and didn't submit it. If A has left and B submitted the
  // document, A's row comes out; with a third, active reviewer C, none does. IS NOT matters where
  // `submittedBy` is null: every reviewer then counts as someone else, while <> would give null
  // and count nobody. CROSS JOIN makes SQLite go through libraries first and look up their
  // documents from there.
  return allRows(
    plane,
    fragment`SELECT document.id, document.workspace_id AS workspaceId, reviewer.value AS actorId,
        'approval' AS kind, document.data ->> '$.title' AS name,
        ifnull(document.data ->> '$.submittedBy', document.data ->> '$.ownerId') AS authorId
      FROM knowledge_libraries AS library
      CROSS JOIN knowledge_documents AS document ON document.workspace_id = library.workspace_id
        AND document.data ->> '$.reviewStatus' = 'pending' AND document.data ->> '$.libraryId' = library.id
      JOIN json_each(library.data, '$.reviewerIds') AS reviewer
      WHERE document.data ->> '$.deletedAt' IS NULL AND ${cannotReview} AND NOT EXISTS (
        SELECT 1 FROM json_each(library.data, '$.reviewerIds') AS reviewer
        WHERE reviewer.value IS NOT document.data ->> '$.submittedBy' AND NOT ${cannotReview})`,
  ).map(({ authorId, ...row }) => ({
    ...row,
    awaited: { by: authorId, type: "KNOWLEDGE_DOCUMENT" },
  })) as unknown as StrandedWork[];
};

/** Processing takes nothing away from who acts on the version before it. */
export function requireRowVersion({ version, processed }: StoredDocument, rowVersion: number): void {
  // The range holds only while processing made the latest version. With `processed` from 4 to 7
  // and version 7, row versions 4 to 7 pass. After another change makes it version 8, `to` no
  // longer matches and only 8 passes.
  const oldest = processed?.to === version ? processed.from : version;
  // A number above the current version is refused too, since nobody can have read it yet.
  if (rowVersion < oldest || rowVersion > version) throw conflict();
}

/**
 * Ends with a table constraint, and SQLite wants all columns before the constraints. It must
 * therefore follow a table's other columns, and only further constraints such as `OF_MEMBER` may
 * come after it. Deleting the document's row deletes the rows that use this.
 */
const OF_DOCUMENT = `workspace_id TEXT NOT NULL, document_id TEXT NOT NULL,
  FOREIGN KEY (workspace_id, document_id) REFERENCES knowledge_documents (workspace_id, id) ON DELETE CASCADE`;
/**
 * Needs the columns `workspace_id` and `actor_id` in the table. It names no columns of
 * `memberships`, which means its primary key. When a membership ends, the member's shares,
 * favorites, visits and searches go with it.
 */
const OF_MEMBER = `FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE`;

/**
 * Built once because several migrations below take their SQL from it. `readAllAgain` stands there
 * under several names, so it is the name and not the SQL that tells those steps apart.
 */
const rereading = rereadingMigrations("knowledge_documents");

/**
 * Later steps build on earlier ones: tables with `OF_DOCUMENT` need the documents table, and
 * `keep-imported-sources` alters what `create-sources` made. New steps belong at the end. The
 * full-text index keeps no text of its own: its rowid is the passage's `position`, which leads
 * back to the content. The trigger removes the entry with its passage, also when a deleted
 * document takes its passages along. In `read-pdfs-again`, a PDF without passages counts as short,
 * because `total` gives 0 for no rows.
 */
export const knowledgeCenterMigrations = {
  "create-settings": settings.createTable(),
  "create-libraries": libraries.createTable(),
  "create-folders": folders.createTable(),
  "index-folders": folders.createIndex("libraryId"),
  "create-documents": documents.createTable(),
  "index-documents": documents.createIndex("libraryId", "ownerId"),
  "index-reviews": documents.createIndex("reviewStatus"),
  "create-revisions": `
    CREATE TABLE knowledge_revisions (
      revision INTEGER NOT NULL,
      file_id TEXT NOT NULL,
      author_id TEXT NOT NULL,
      created_at TEXT NOT NULL,
      ${OF_DOCUMENT}
    ) STRICT;
    CREATE UNIQUE INDEX knowledge_revisions_of_document ON knowledge_revisions (workspace_id, document_id, revision);
    CREATE INDEX knowledge_revisions_of_file ON knowledge_revisions (file_id);
    CREATE TABLE knowledge_history (
      position INTEGER PRIMARY KEY,
      action TEXT NOT NULL,
      revision INTEGER NOT NULL,
      actor_id TEXT NOT NULL,
      note TEXT,
      at TEXT NOT NULL,
      ${OF_DOCUMENT}
    ) STRICT;
    CREATE INDEX knowledge_history_of_document ON knowledge_history (workspace_id, document_id, position)`,
  "create-passages": `
    CREATE TABLE knowledge_passages (
      position INTEGER PRIMARY KEY,
      revision INTEGER NOT NULL,
      ordinal INTEGER NOT NULL,
      heading_path TEXT NOT NULL,
      content TEXT NOT NULL,
      start_ms INTEGER,
      end_ms INTEGER,
      ${OF_DOCUMENT}
    ) STRICT;
    CREATE INDEX knowledge_passages_of_document ON knowledge_passages (workspace_id, document_id, revision, ordinal);
    CREATE VIRTUAL TABLE knowledge_passage_index USING fts5(terms, content = '', contentless_delete = 1, tokenize = 'ascii');
    CREATE TRIGGER unindex_knowledge_passage AFTER DELETE ON knowledge_passages BEGIN
      DELETE FROM knowledge_passage_index WHERE rowid = OLD.position;
    END`,
  "create-shares": `
    CREATE TABLE knowledge_shares (
      id TEXT PRIMARY KEY,
      actor_id TEXT NOT NULL,
      shared_by TEXT NOT NULL,
      can_edit INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      ${OF_DOCUMENT},
      ${OF_MEMBER}
    ) STRICT;
    CREATE UNIQUE INDEX knowledge_shares_of_document ON knowledge_shares (workspace_id, document_id, actor_id);
    CREATE INDEX knowledge_shares_of_member ON knowledge_shares (workspace_id, actor_id)`,
  "create-visits": `
    CREATE TABLE knowledge_favorites (
      actor_id TEXT NOT NULL,
      at INTEGER NOT NULL,
      ${OF_DOCUMENT},
      ${OF_MEMBER}
    ) STRICT;
    CREATE UNIQUE INDEX knowledge_favorites_of_member ON knowledge_favorites (workspace_id, actor_id, document_id);
    CREATE INDEX knowledge_favorites_of_document ON knowledge_favorites (workspace_id, document_id);
    CREATE TABLE knowledge_visits (
      actor_id TEXT NOT NULL,
      at INTEGER NOT NULL,
      ${OF_DOCUMENT},
      ${OF_MEMBER}
    ) STRICT;
    CREATE UNIQUE INDEX knowledge_visits_of_member ON knowledge_visits (workspace_id, actor_id, document_id);
    CREATE INDEX knowledge_visits_of_document ON knowledge_visits (workspace_id, document_id)`,
  "create-searches": `
    CREATE TABLE knowledge_searches (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      query TEXT NOT NULL,
      at INTEGER NOT NULL,
      ${OF_MEMBER}
    ) STRICT;
    CREATE INDEX knowledge_searches_of_member ON knowledge_searches (workspace_id, actor_id);
    CREATE TABLE knowledge_feedback (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      search_id TEXT NOT NULL,
      document_id TEXT,
      query TEXT NOT NULL,
      rating TEXT NOT NULL,
      comment TEXT NOT NULL,
      file_ids TEXT NOT NULL,
      at TEXT NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX knowledge_feedback_of_search ON knowledge_feedback (workspace_id, search_id, ifnull(document_id, ''))`,
  "create-sources": `
    CREATE TABLE knowledge_uploads (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      library_id TEXT NOT NULL,
      file_id TEXT NOT NULL,
      expires INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX knowledge_uploads_of_workspace ON knowledge_uploads (workspace_id, expires)`,
  // The response to an import may get lost, so a repeated one finds what it made.
  "keep-imported-sources": "ALTER TABLE knowledge_uploads ADD COLUMN document_id TEXT",
  // Holds all that counting a library's documents reads.
  "index-places": documents.createIndex("libraryId", "deletedAt", "folderId", "ownerId"),
  // Lists are in this order, and read the rest to see what a member may see.
  "index-lists": documents.createIndex(
    "libraryId",
    "deletedAt",
    "updatedAt",
    "publishedRevision",
    "ownerId",
    "id",
  ),
  // Few documents are being processed or in a recycle bin, and a start must not look through all to find them.
  "index-exceptions": `
    CREATE INDEX knowledge_documents_in_process ON knowledge_documents ((data ->> '$.processing'))
      WHERE (data ->> '$.processing') IS NOT NULL;
    CREATE INDEX knowledge_documents_deleted ON knowledge_documents (workspace_id, (data ->> '$.deletedAt'))
      WHERE (data ->> '$.deletedAt') IS NOT NULL`,
  "index-tagging": `
    CREATE INDEX knowledge_documents_in_tagging ON knowledge_documents ((data ->> '$.aiTagStatus'))
      WHERE (data ->> '$.aiTagStatus') = 'processing'`,
  "create-employee-knowledge": `
    CREATE TABLE knowledge_of_employees (
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      worker_id TEXT NOT NULL,
      kind TEXT NOT NULL CHECK (kind IN ('library', 'folder', 'document')),
      target_id TEXT NOT NULL,
      PRIMARY KEY (workspace_id, worker_id, kind, target_id)
    ) STRICT`,
  // Chinese, Japanese and Korean text used to be lost where the file doesn't hold its font.
  "read-pdfs-again": `
    UPDATE knowledge_documents SET data = json_set(data, '$.processing', 'queued', '$.parseFailure', NULL)
    WHERE data ->> '$.mediaType' = 'application/pdf' AND (
      SELECT total(length(content)) < 2000 AND total(content GLOB '*[ぁ-힣]*') = 0 FROM knowledge_passages
      WHERE workspace_id = knowledge_documents.workspace_id AND document_id = id AND revision = data ->> '$.revision')`,
  // In long ones, the name tells what was lost.
  "read-long-pdfs-again": `
    UPDATE knowledge_documents SET data = json_set(data, '$.processing', 'queued', '$.parseFailure', NULL)
    WHERE data ->> '$.mediaType' = 'application/pdf'
      AND (data ->> '$.title') || (data ->> '$.fileName') GLOB '*[ぁ-힣]*'
      AND NOT EXISTS (SELECT 1 FROM knowledge_passages
        WHERE workspace_id = knowledge_documents.workspace_id AND document_id = id
          AND revision = data ->> '$.revision' AND content GLOB '*[ぁ-힣]*')`,
  "create-rereading": rereading.createQueue,
  "read-all-again": rereading.readAllAgain,
  "read-workbooks-again": rereading.readWorkbooksAgain,
  "read-headings-again": rereading.readAllAgain,
  "read-lists-again": rereading.readListsAgain,
  "read-radicals-again": rereading.readPdfsAgain,
  "read-tables-again": rereading.readAllAgain,
  "note-words": noteWordsOf("knowledge_passage_index"),
  "read-spaced-again": rereading.readAllAgain,
  "read-rows-again": rereading.readPdfsAgain,
  "read-office-again": rereading.readAllAgain,
  "read-merged-again": rereading.readOfficeTablesAgain,
  "index-titles": documents.createIndex("title"),
};
