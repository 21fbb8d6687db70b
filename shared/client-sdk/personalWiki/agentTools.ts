/*
 * Defines the method names and the data shapes for an agent's requests about a personal wiki.
 * Requests are strict and reject unknown keys, while results are plain objects whose unknown keys
 * are dropped. The schemas are lazy, so they are built at first use and not on import. The parse
 * functions check untyped values against them, and the types are inferred from the same schemas,
 * so a change to a schema changes both.
 */
import * as z from "zod/mini";
import { isRelativeFilePath } from "../files/paths.ts";
import { parse } from "../validation/parse.ts";
import { boundedString, count, integer, sha256Hex, uuid } from "../validation/schemas.ts";
import { hasControlCharacter } from "../validation/values.ts";

/** What an agent asks its client to do with the user's wiki, and the results. */

export const CORVANE_LIST_PERSONAL_WIKI_DIRECTORIES_METHOD = "corvane/session/list_personal_wiki_directories";
export const CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD = "corvane/session/list_personal_wiki_entries";
export const CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD = "corvane/session/read_personal_wiki_document";
export const CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD = "corvane/session/write_personal_wiki_note";
export const CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD =
  "corvane/session/archive_personal_wiki_conversation";
export const CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD = "corvane/session/import_personal_wiki_file";

const MAX_PATH_LENGTH = 2048;
/** Of a document's path and one part of its text together, so it is longer than any path. */
export const WIKI_READ_CHUNK_CHARS = 32_000;

/**
 * A path of exactly 2048 code units still passes. The empty path for the wiki itself is admitted
 * by the list request alone, beside this check.
 */
const isWikiPath = (path: string) =>
  path.length <= MAX_PATH_LENGTH && !hasControlCharacter(path) && isRelativeFilePath(path);

/**
 * A function, so that these fields too are built only when a lazy schema is first used. Pages
 * count from 1, and a page size other than the four listed, such as 25, is refused.
 */
const pageFields = () => ({
  search: z.optional(boundedString(512)),
  page: z.optional(integer(1)),
  pageSize: z.optional(z.literal([10, 20, 50, 100])),
});

export const workbenchWikiDirectoryQuerySchema = z.lazy(() => z.strictObject(pageFields()));

const listRequestSchema = z.lazy(() =>
  z.strictObject({
    ...pageFields(),
    /** The wiki that an earlier page came from. */
    repositoryId: z.optional(uuid),
    /** "" is the wiki itself. */
    path: z.string().check(z.refine((path) => path === "" || isWikiPath(path))),
  }),
);

/**
 * The offset and the version are independent here: a request with an offset but no version parses.
 * A malformed hash is refused before any comparison with a document.
 */
const readRequestSchema = z.lazy(() =>
  z.strictObject({
    repositoryId: z.optional(uuid),
    path: z.string().check(z.refine(isWikiPath)),
    offset: z.optional(count),
    /** Of the part that was read before. */
    version: z.optional(sha256Hex),
  }),
);

export type WorkbenchWikiListRequest = z.infer<typeof listRequestSchema>;
export type WorkbenchWikiReadRequest = z.infer<typeof readRequestSchema>;

export const parseWorkbenchWikiListRequest = (value: unknown): WorkbenchWikiListRequest =>
  parse(listRequestSchema, value, "WIKI_LIST_INVALID");

export const parseWorkbenchWikiReadRequest = (value: unknown): WorkbenchWikiReadRequest =>
  parse(readRequestSchema, value, "WIKI_READ_INVALID");

/**
 * The page fields are optional here, unlike in the list result, so a reader must cope with a
 * response that doesn't say which page it is.
 */
export const workbenchWikiDirectoriesSchema = z.lazy(() =>
  z.object({
    repositoryName: z.string(),
    directories: z.array(z.string()),
    totalDirectoryCount: count,
    page: z.optional(count),
    pageSize: z.optional(count),
    complete: z.optional(z.boolean()),
  }),
);

/**
 * Each field is checked by itself. The schema doesn't tie nextPage to total or to complete, so an
 * absent nextPage doesn't by itself prove that the listing is complete.
 */
export const workbenchWikiListResultSchema = z.lazy(() =>
  z.object({
    repositoryId: uuid,
    repositoryName: z.string(),
    path: z.string(),
    entries: z.array(
      z.object({ path: z.string(), name: z.string(), kind: z.enum(["DIRECTORY", "MARKDOWN", "FILE"]) }),
    ),
    page: count,
    pageSize: count,
    total: count,
    nextPage: z.optional(count),
    /** Whether nothing can be missing. */
    complete: z.boolean(),
    indexState: z.enum(["READY", "SCANNING", "PAUSED", "ERROR"]),
    skipped: count,
  }),
);

export type WorkbenchWikiEntryListing = z.infer<typeof workbenchWikiListResultSchema>;

/**
 * Uses the same code as the parser of list requests, so the code alone doesn't tell which of the
 * two was malformed.
 */
export const parseWorkbenchWikiListResult = (value: unknown): WorkbenchWikiEntryListing =>
  parse(workbenchWikiListResultSchema, value, "WIKI_LIST_INVALID");

/**
 * The content is one part of the text, while totalCharacters and version concern the whole. For a
 * text of 70,000 code units, a part of 32,000 from offset 0 ends where offset 32,000 begins.
 * Nothing here compares these numbers with each other.
 */
export const workbenchWikiDocumentChunkSchema = z.lazy(() =>
  z.object({
    repositoryId: uuid,
    repositoryName: z.string(),
    path: z.string(),
    content: z.string(),
    /** In UTF-16 code units, like all lengths here. */
    offset: count,
    totalCharacters: count,
    /** Of the whole text. */
    version: sha256Hex,
    complete: z.boolean(),
    nextOffset: z.optional(count),
  }),
);

export type WorkbenchWikiDocumentChunk = z.infer<typeof workbenchWikiDocumentChunkSchema>;

/**
 * Names where the text ended up; a result without either field is refused.
 */
export const workbenchWikiWrittenSchema = z.lazy(() =>
  z.object({ repositoryName: z.string(), path: z.string() }),
);
