/*
 * Declares the requests that pages make about wikis: the arguments of each, how they are read from
 * a payload and the type of the answer. Cloud pages are addressed by workspace and page, entries
 * of a local repository by workspace, repository and path, and files outside by source. Arguments
 * that several requests share are defined once and spread into them, while queries and attachments
 * pass through readers that refuse what doesn't fit. The types given to `returns` are erased at
 * run time, so they describe an answer without checking it.
 */
import type { PersonalWikiPage, PersonalWikiSnapshot } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { hasOnlyKeys, isBoolean, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  argument,
  flag,
  oneOf,
  optional,
  parsed,
  record,
  recordPayload,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { refusePayload } from "../ipc/payload.ts";
import { readWorkbenchResourceRequest } from "../workbench/payloads.ts";
import { readPersonalWikiEntryKind } from "./payloadFields.ts";
import type {
  ExternalMarkdownDocument,
  PersonalWikiDirectoryQuery,
  PersonalWikiDocument,
  PersonalWikiFilePreview,
  PersonalWikiLocalSnapshot,
  WorkbenchWikiDirectoryListing,
} from "./records.ts";
import type { PersonalWikiIndexResult, PersonalWikiQuery } from "./wikiIndex.ts";

/**
 * Tells only whether a value is acceptable; it can't convert or trim it, so an accepted value goes
 * on as it came.
 */
type Check = (value: unknown) => boolean;

/**
 * Tests the type and no range: 0, fractions and NaN pass as well as 20.
 */
const isNumber: Check = (value) => typeof value === "number";

/** A record of nothing but these fields, of which each may be missing. */
const queryReader =
  <Query extends object>(fields: { readonly [Name in keyof Query]-?: Check }, required?: keyof Query) =>
  (value: unknown): Query => {
    // The `-?` in the type of `fields` demands a check for each property of the query, so a field
    // added to the query type doesn't compile until the reader lists it.
    const checks = Object.entries<Check>(fields);
    // The record test must come first, as the later ones look into the value. A field counts as
    // missing only when the record has no such key: without `page` the check is skipped, but
    // `page: undefined` goes to `isNumber` and is refused.
    const fits =
      isRecord(value) &&
      hasOnlyKeys(value, Object.keys(fields)) &&
      (required === undefined || Object.hasOwn(value, required)) &&
      checks.every(([name, accepts]) => !Object.hasOwn(value, name) || accepts(value[name]));
    // The cast is needed because the checks, run in a loop, don't narrow the type. The result is
    // the very object that came in, not a copy.
    return fits ? (value as Query) : refusePayload();
  };

/**
 * `kind` is the one field that can't be left out: `{ kind: "entries", page: 2 }` fits, `{ page: 2
 * }` doesn't. `scopedToDirectory` and `waitForReady` of `PersonalWikiIndexQuery` are not listed,
 * so a page that sends them is refused.
 */
const readQuery = queryReader<PersonalWikiQuery>(
  {
    kind: isString,
    path: isString,
    target: isString,
    search: isString,
    directoriesOnly: isBoolean,
    page: isNumber,
    pageSize: isNumber,
    locale: isString,
  },
  "kind",
);

/**
 * No field is required here, so an empty record is a valid query.
 */
const readDirectoryQuery = queryReader<PersonalWikiDirectoryQuery>({
  search: isString,
  page: isNumber,
  pageSize: isNumber,
});

/**
 * The exported attachment type is derived from this reader, so a field added or removed here
 * changes that type too. None of the five texts is optional.
 */
const readAttachment = recordReader(
  text("directory"),
  text("directoryBookmark"),
  text("mediaType"),
  text("name"),
  text("path"),
);

/** A file of a conversation that goes into the wiki with a reply. */
export type PersonalWikiReplyAttachment = ReturnType<typeof readAttachment>;

/**
 * Serves both `attachments` and `images` of `addReplyToRepository`. An empty array gives an empty
 * list; anything but an array is refused.
 */
const readAttachments = (value: unknown): readonly PersonalWikiReplyAttachment[] =>
  Array.isArray(value) ? value.map(readAttachment) : refusePayload();

const workspaceId = text("workspaceId");
/**
 * `as const` keeps this a tuple, so that each argument keeps its own type and place when it is
 * spread into a request.
 */
const cloudPage = [workspaceId, text("pageId")] as const;
const repository = [workspaceId, text("repositoryId")] as const;
/**
 * Extends `repository`, so the order is workspace, repository, path. A change here alters the
 * arguments of every request that spreads it, from reading a document to deleting an entry.
 */
const entry = [...repository, text("path")] as const;
/**
 * Follows the path where an entry is revealed, renamed or deleted; `openRepositoryEntry` goes
 * without it. `createRepositoryEntry` has a `kind` of its own that leaves out "FILE".
 */
const kind = argument("kind", readPersonalWikiEntryKind);

/** Pages name a file outside the wiki by the `sourceId` under which the host knows it, never by its path. */
export const personalWikiRequests = requestGroup("personalWiki", {
  snapshot: request(workspaceId).returns<PersonalWikiSnapshot>(),
  page: request(...cloudPage).returns<PersonalWikiPage>(),
  update: request(
    ...cloudPage,
    spread(text("title"), text("bodyMarkdown"), text("expectedUpdatedAt")),
  ).returns<PersonalWikiPage>(),
  favorite: request(
    workspaceId,
    text("fileId"),
    optional(text("displayName")),
    optional(record("destination", text("repositoryId"), text("parentPath"))),
  ).returns<{ readonly repositoryId: string; readonly path: string }>(),
  delete: request(...cloudPage),
  localSnapshot: request(workspaceId).returns<PersonalWikiLocalSnapshot>(),
  queryRepository: request(...repository, parsed("query", readQuery)).returns<PersonalWikiIndexResult>(),
  listWorkbenchWikiDirectories: request(
    workspaceId,
    optional(parsed("query", readDirectoryQuery)),
  ).returns<WorkbenchWikiDirectoryListing>(),
  openRepository: request(workspaceId).returns<PersonalWikiLocalSnapshot>(),
  createRepository: request(workspaceId, text("name")).returns<PersonalWikiLocalSnapshot>(),
  selectRepository: request(...repository).returns<PersonalWikiLocalSnapshot>(),
  removeRepository: request(...repository).returns<PersonalWikiLocalSnapshot>(),
  readRepositoryDocument: request(...entry).returns<PersonalWikiDocument>(),
  readRepositoryFilePreview: request(...entry).returns<PersonalWikiFilePreview>(),
  saveRepositoryDocument: request(
    ...entry,
    text("bodyMarkdown"),
    text("expectedModifiedAt"),
  ).returns<PersonalWikiDocument>(),
  /** Writes the user's text as a new file, unchanged. */
  saveRepositoryDocumentCopy: request(
    ...repository,
    spread(text("parentPath"), text("title"), text("bodyMarkdown")),
  ).returns<PersonalWikiDocument>(),
  /** Gives a note that nobody has named its title as a name, unless other notes link to it. */
  nameRepositoryDocument: request(...entry).returns<{ readonly path: string }>(),
  createRepositoryEntry: request(
    ...repository,
    spread(oneOf("kind", ["DIRECTORY", "MARKDOWN"]), text("name"), text("parentPath")),
  ).returns<{ readonly path: string; readonly snapshot: PersonalWikiLocalSnapshot }>(),
  openWorkbenchMarkdown: request(recordPayload(readWorkbenchResourceRequest)),
  readExternalMarkdown: request(text("sourceId")).returns<ExternalMarkdownDocument>(),
  openExternalMarkdownLink: request(text("sourceId"), text("href")),
  saveExternalMarkdown: request(
    text("sourceId"),
    text("bodyMarkdown"),
    text("expectedModifiedAt"),
  ).returns<ExternalMarkdownDocument>(),
  /** Writes a text beside the file, as a new one, and shows it. */
  saveExternalMarkdownCopy: request(text("sourceId"), text("title"), text("bodyMarkdown")),
  /** While there is some, closing the window asks its page first. */
  reportUnsavedExternalMarkdown: request(flag("hasUnsavedText")),
  addReplyToRepository: request(
    ...repository,
    spread(
      text("parentPath"),
      text("title"),
      text("bodyMarkdown"),
      optional(parsed("attachments", readAttachments)),
      optional(parsed("images", readAttachments)),
    ),
  ).returns<PersonalWikiDocument>(),
  addFileToRepository: request(
    ...repository,
    spread(text("directory"), text("directoryBookmark"), text("path"), text("parentPath"), text("name")),
  ).returns<{ readonly path: string }>(),
  openRepositoryEntry: request(...entry),
  revealRepositoryEntry: request(...entry, kind),
  renameRepositoryEntry: request(...entry, kind, text("name")).returns<PersonalWikiLocalSnapshot>(),
  deleteRepositoryEntry: request(...entry, kind).returns<PersonalWikiLocalSnapshot>(),
});
