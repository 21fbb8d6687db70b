import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import type {
  KnowledgeBootstrap,
  KnowledgeChanges,
  KnowledgeCollaboration,
  KnowledgeContribution,
  KnowledgeDeletedDocument,
  KnowledgeDocument,
  KnowledgeDocumentQuery,
  KnowledgeEvidence,
  KnowledgeFolderList,
  KnowledgeHome,
  KnowledgeImportResult,
  KnowledgeLibrary,
  KnowledgeLifecycle,
  KnowledgePage,
  KnowledgePassageRecord,
  KnowledgePreview,
  KnowledgeReference,
  KnowledgeSearchFeedback,
  KnowledgeSearchPage,
  SearchedForAgents,
  KnowledgeSearchQuery,
  KnowledgeSettings,
  KnowledgeSourceRecord,
  KnowledgeText,
  KnowledgeWikiPage,
} from "../../knowledge/records.ts";
import { FEEDBACK_RATINGS, LIBRARY_VISIBILITIES, MAX_TAG_LENGTH, MAX_TAGS } from "../../knowledge/records.ts";
import { KNOWLEDGE_BASE } from "../../knowledge/resources.ts";
import {
  boundedString,
  count,
  integer,
  line,
  list,
  multiline,
  trimmed,
  uuid,
} from "../../validation/schemas.ts";
import { body, header, operation, query, streamedBody } from "../operation.ts";

const DOCUMENT = `${KNOWLEDGE_BASE}/documents/{documentId}` as const;
const LIFECYCLE = `${KNOWLEDGE_BASE}/lifecycle/{documentId}` as const;
const ADMIN_LIBRARIES = `${KNOWLEDGE_BASE}/api/admin/libraries` as const;

const workspace = ["tenantId", "workspaceId"] as const;
const document = [...workspace, "documentId"] as const;

const MAX_BATCH = 200;
const MAX_ACTORS = 500;
/** Of a text that can be edited. Half of the host's limit for any JSON body, in which it may take twice as much. */
export const MAX_TEXT_BYTES = 500 * 1024;
/** Of a text that reviewers compare. */
export const MAX_TEXT_LENGTH = 300_000;

const actorIds = z.lazy(() => list(uuid, MAX_ACTORS));
const libraryId = z.lazy(() => line(64));
const folderId = z.lazy(() => z.nullable(uuid));
const title = z.lazy(() => trimmed(200));
const tags = z.lazy(() => list(trimmed(MAX_TAG_LENGTH), MAX_TAGS));
const locale = z.lazy(() => z.enum(supportedLocales));

const queryRequest = z.lazy(() =>
  z.object({
    query: boundedString(1000),
    page: integer(1, 1000),
    pageSize: integer(1, 100),
    locale,
    libraryIds: z.optional(list(uuid, 100)),
  }),
);

const readRequest = z.lazy(() =>
  z.object({ documentId: uuid, page: integer(1, 10_000), pageSize: integer(1, 100) }),
);

const libraryFields = () => ({
  name: trimmed(100),
  description: trimmed(1000, false),
  visibility: z.enum(LIBRARY_VISIBILITIES),
  readerIds: actorIds,
  editorIds: actorIds,
  reviewerIds: actorIds,
  maximumFileMb: z.optional(integer(1, 5120)),
});
const librarySchema = z.lazy(() => z.object(libraryFields()));
export type KnowledgeLibraryInput = z.infer<typeof librarySchema>;

const folderMutation = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.object({ action: z.literal("create"), name: trimmed(100), parentId: folderId }),
    z.object({ action: z.literal("rename"), id: uuid, version: count, name: trimmed(100) }),
    /** The folder has to be empty. */
    z.object({ action: z.literal("delete"), id: uuid, version: count }),
    z.object({ action: z.literal("move"), id: uuid, version: count, parentId: folderId }),
    /** Among the folders of the same parent. */
    z.object({
      action: z.literal("reorder"),
      id: uuid,
      version: count,
      targetId: uuid,
      targetVersion: count,
      position: z.enum(["before", "after"]),
    }),
  ]),
);
export type KnowledgeFolderMutation = z.infer<typeof folderMutation>;

const rowVersions = z.lazy(() => list(z.object({ id: uuid, rowVersion: count }), MAX_BATCH, 1));

/** Each action reads its own fields. */
const lifecycleSchema = z.lazy(() =>
  z.object({
    rowVersion: count,
    /** For "submit" and "reject", which need a reason. */
    note: z.optional(multiline(2000)),
    /** For "metadata". Absent fields stay as they are. */
    title: z.optional(title),
    tags: z.optional(tags),
    libraryId: z.optional(libraryId),
    folderId: z.optional(folderId),
    /** For "restore-version". */
    revision: z.optional(integer(1)),
  }),
);
export type KnowledgeActionInput = z.infer<typeof lifecycleSchema>;

export const searchRating = z.lazy(() =>
  z.object({
    searchSession: boundedString(64, 1),
    documentId: z.optional(uuid),
    rating: z.enum(FEEDBACK_RATINGS),
    comment: z.optional(multiline(2000)),
  }),
);

const captureSchema = z.lazy(() =>
  z.looseObject({
    url: boundedString(8192, 1),
    libraryId,
    maintenance: z.boolean(),
    checkOnly: z.optional(z.boolean()),
    metadata: z.optional(z.looseObject({ contentDigest: z.string().check(z.regex(/^[0-9a-f]{64}$/)) })),
  }),
);

const settingsSchema = z.lazy(() =>
  z.object({
    version: count,
    maximumDocumentMb: integer(1, 200),
    maximumAudioMb: integer(1, 1024),
    maximumVideoMb: integer(1, 5120),
    allowedExtensions: list(z.string().check(z.regex(/^[a-z0-9]{1,10}$/)), 100, 1),
    aiTags: z.boolean(),
    transcription: z.boolean(),
  }),
);

/** What a page on the web may ask this desktop to do. */
export const LOCAL_OPERATIONS = [
  "capture",
  "status",
  "jobs",
  "confirmOriginal",
  "cancelJob",
  "acknowledgeJob",
  "upload",
] as const;

const localOperation = z.lazy(() =>
  z.object({ origin: boundedString(300, 1), operation: z.enum(LOCAL_OPERATIONS) }),
);

/**
 * The knowledge centre's resources. Pages reach them through `knowledgeCenter.request`, which has only GET and
 * POST; `createKnowledgeCenterClient` derives its methods from this table. Failures are codes in camel case.
 */
export const knowledgeOperations = {
  getKnowledgeBootstrap: operation(
    `GET ${KNOWLEDGE_BASE}/bootstrap`,
    ...workspace,
  ).returns<KnowledgeBootstrap>(),
  /** Favourites and what the member opened last. */
  getKnowledgeHome: operation(`GET ${KNOWLEDGE_BASE}/home`, ...workspace).returns<KnowledgeHome>(),
  getKnowledgeFavorite: operation(`GET ${KNOWLEDGE_BASE}/home/favorites/{documentId}`, ...document).returns<{
    readonly favorite: boolean;
  }>(),
  setKnowledgeFavorite: operation(
    `POST ${KNOWLEDGE_BASE}/home/favorites/{documentId}`,
    ...document,
    body(z.lazy(() => z.object({ action: z.enum(["add", "remove"]) }))),
  )
    .role("VIEWER")
    .returns<{ readonly favorite: boolean }>(),

  searchKnowledge: operation(
    `GET ${KNOWLEDGE_BASE}/search`,
    ...workspace,
    query<KnowledgeSearchQuery>(),
  ).returns<KnowledgeSearchPage>(),
  /** With pictures, send it to `FEEDBACK_FORM_RESOURCE` as a request with `files`. */
  rateKnowledgeSearch: operation(`POST ${KNOWLEDGE_BASE}/search/feedback`, ...workspace, body(searchRating))
    .role("VIEWER")
    .returns<{ readonly id: string }>(),

  // What agents and pickers ask. `workerId` narrows the answer to what that worker may see.
  queryKnowledgeLibraries: operation(
    `POST ${KNOWLEDGE_BASE}/query/libraries`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<KnowledgePage<KnowledgeLibrary>>(),
  queryKnowledgeDocuments: operation(
    `POST ${KNOWLEDGE_BASE}/query/documents`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<SearchedForAgents<KnowledgeSearchPage>>(),
  retrieveKnowledgeEvidence: operation(
    `POST ${KNOWLEDGE_BASE}/query/retrieve`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<SearchedForAgents<KnowledgePage<KnowledgeEvidence>>>(),
  readKnowledgeEvidence: operation(
    `POST ${KNOWLEDGE_BASE}/query/read`,
    ...workspace,
    "workerId",
    body(readRequest),
  )
    .role("VIEWER")
    .returns<KnowledgePage<KnowledgeEvidence>>(),
  resolveKnowledgeReference: operation(
    `POST ${KNOWLEDGE_BASE}/query/resolve`,
    ...workspace,
    "workerId",
    body(z.lazy(() => z.object({ reference: boundedString(200, 1) }))),
  )
    .role("VIEWER")
    .returns<KnowledgeReference>(),

  // The same where others read the answers: only what is published in libraries open to the whole workspace.
  // A parameter of the queries above would be ignored by a control plane that doesn't know it.
  queryOpenKnowledgeLibraries: operation(
    `POST ${KNOWLEDGE_BASE}/open-query/libraries`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<KnowledgePage<KnowledgeLibrary>>(),
  queryOpenKnowledgeDocuments: operation(
    `POST ${KNOWLEDGE_BASE}/open-query/documents`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<SearchedForAgents<KnowledgeSearchPage>>(),
  retrieveOpenKnowledgeEvidence: operation(
    `POST ${KNOWLEDGE_BASE}/open-query/retrieve`,
    ...workspace,
    "workerId",
    body(queryRequest),
  )
    .role("VIEWER")
    .returns<SearchedForAgents<KnowledgePage<KnowledgeEvidence>>>(),
  readOpenKnowledgeEvidence: operation(
    `POST ${KNOWLEDGE_BASE}/open-query/read`,
    ...workspace,
    "workerId",
    body(readRequest),
  )
    .role("VIEWER")
    .returns<KnowledgePage<KnowledgeEvidence>>(),

  listKnowledgeLibraries: operation(
    `GET ${KNOWLEDGE_BASE}/libraries`,
    ...workspace,
    "query",
    "page",
    "pageSize",
  ).returns<KnowledgePage<KnowledgeLibrary>>(),
  getKnowledgeLibrary: operation(
    `GET ${KNOWLEDGE_BASE}/libraries/{libraryId}`,
    ...workspace,
    "libraryId",
  ).returns<KnowledgeLibrary>(),
  /** Takes `PERSONAL_LIBRARY` too. */
  listKnowledgeFolders: operation(
    `GET ${KNOWLEDGE_BASE}/libraries/{libraryId}/folders`,
    ...workspace,
    "libraryId",
  ).returns<KnowledgeFolderList>(),
  /** A member's own folders as a picker shows them. */
  listPersonalKnowledgeFolders: operation(
    `GET ${KNOWLEDGE_BASE}/personal/folders`,
    ...workspace,
    "picker",
    "parent",
    "exclude",
  ).returns<KnowledgeFolderList>(),
  changePersonalKnowledgeFolders: operation(
    `POST ${KNOWLEDGE_BASE}/personal/folders`,
    ...workspace,
    body(folderMutation),
  )
    .creates()
    .role("VIEWER")
    .returns<KnowledgeFolderList>(),
  /** The document's text becomes a page that is the member's own. */
  addKnowledgeWikiPage: operation(
    `POST ${KNOWLEDGE_BASE}/personal/wiki-pages`,
    ...workspace,
    body(z.lazy(() => z.object({ documentId: uuid }))),
  )
    .creates()
    .role("VIEWER")
    .returns<KnowledgeWikiPage>(),

  listKnowledgeDocuments: operation(
    `GET ${KNOWLEDGE_BASE}/documents`,
    ...workspace,
    query<KnowledgeDocumentQuery>(),
  ).returns<KnowledgePage<KnowledgeDocument>>(),
  /** A blank document, or one of the given text. */
  createKnowledgeDocument: operation(
    `POST ${KNOWLEDGE_BASE}/documents`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          /** A repeated request with the same id gets the document that the first one has made. */
          id: z.optional(uuid),
          libraryId,
          folderId,
          title,
          text: boundedString(MAX_TEXT_BYTES),
          format: z.enum(["md", "txt"]),
        }),
      ),
    ),
  )
    .creates()
    .role("VIEWER")
    .returns<KnowledgeDocument>(),
  getKnowledgeDocument: operation(`GET ${DOCUMENT}`, ...document).returns<KnowledgeDocument>(),
  listKnowledgePassages: operation(
    `GET ${DOCUMENT}/passages`,
    ...document,
    "revision",
    "page",
    "pageSize",
  ).returns<KnowledgePage<KnowledgePassageRecord>>(),
  getKnowledgeText: operation(`GET ${DOCUMENT}/content`, ...document, "revision").returns<KnowledgeText>(),
  /** Saves a new version, which is a draft where the library has reviewers. */
  saveKnowledgeText: operation(
    `POST ${DOCUMENT}/content`,
    ...document,
    body(z.lazy(() => z.object({ rowVersion: count, text: boundedString(MAX_TEXT_BYTES) }))),
  )
    .role("VIEWER")
    .returns<KnowledgeDocument>(),
  /** Through the host it resolves to `{ bytes, filename }`. */
  downloadKnowledgeDocument: operation(`GET ${DOCUMENT}/attachment`, ...document, "revision").returns<{
    readonly bytes: Uint8Array;
    readonly filename: string;
  }>(),
  openKnowledgeDocument: operation(
    `POST ${KNOWLEDGE_BASE}/office/documents/{documentId}/config`,
    ...document,
    body(
      z.lazy(() =>
        z.object({
          locale,
          theme: z.enum(["light", "dark"]),
          mode: z.optional(z.enum(["draft-view", "edit"])),
          revision: z.optional(integer(1)),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<KnowledgePreview>(),

  getKnowledgeLifecycle: operation(`GET ${LIFECYCLE}`, ...document).returns<KnowledgeLifecycle>(),
  /** `action` is a `KnowledgeAction`. */
  changeKnowledgeLifecycle: operation(
    `POST ${LIFECYCLE}/{action}`,
    ...document,
    "action",
    body(lifecycleSchema),
  )
    .role("VIEWER")
    .returns<KnowledgeDocument>(),
  restoreKnowledgeDocument: operation(
    `POST ${LIFECYCLE}/restore-deleted`,
    ...document,
    body(z.lazy(() => z.object({ rowVersion: count, checked: z.literal(true) }))),
  )
    .role("VIEWER")
    .returns<KnowledgeDocument>(),
  /** "personal" holds the member's own, "team" those of libraries, which `libraryId` narrows to one. */
  listDeletedKnowledge: operation(
    `GET ${KNOWLEDGE_BASE}/lifecycle/recycle`,
    ...workspace,
    "scope",
    "libraryId",
    "page",
    "pageSize",
  ).returns<KnowledgePage<KnowledgeDeletedDocument>>(),
  changeDeletedKnowledge: operation(
    `POST ${KNOWLEDGE_BASE}/lifecycle/recycle/batch`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          action: z.enum(["restore", "discard"]),
          scope: z.enum(["personal", "team"]),
          checked: z.literal(true),
          items: rowVersions,
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<{ readonly count: number }>(),
  /** The same action on several documents. Those that have changed meanwhile are skipped. */
  changeKnowledgeDocuments: operation(
    `POST ${KNOWLEDGE_BASE}/lifecycle/batch`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          action: z.enum(["submit", "delete", "move", "tag"]),
          items: rowVersions,
          libraryId: z.optional(libraryId),
          folderId: z.optional(folderId),
          tags: z.optional(tags),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<{
      readonly count: number;
      readonly failed: readonly { readonly id: string; readonly code: string }[];
    }>(),

  /** What the member may review. */
  listKnowledgeReviews: operation(`GET ${KNOWLEDGE_BASE}/reviews`, ...workspace, "page", "pageSize").returns<
    KnowledgePage<KnowledgeDocument>
  >(),
  getKnowledgeChanges: operation(
    `GET ${KNOWLEDGE_BASE}/reviews/{documentId}`,
    ...document,
  ).returns<KnowledgeChanges>(),

  listKnowledgeCollaborations: operation(
    `GET ${KNOWLEDGE_BASE}/collaborations`,
    ...workspace,
    /** "received", or "sent". */
    "direction",
    "page",
    "pageSize",
  ).returns<KnowledgePage<KnowledgeCollaboration>>(),
  getKnowledgeCollaboration: operation(
    `GET ${KNOWLEDGE_BASE}/collaborations/{collaborationId}`,
    ...workspace,
    "collaborationId",
  ).returns<KnowledgeCollaboration>(),
  endKnowledgeCollaboration: operation(
    `POST ${KNOWLEDGE_BASE}/collaborations/{collaborationId}/end`,
    ...workspace,
    "collaborationId",
  ).role("VIEWER"),
  listKnowledgeShares: operation(`GET ${DOCUMENT}/shares`, ...document).returns<{
    readonly items: readonly KnowledgeCollaboration[];
  }>(),
  /** Sharing again with somebody changes what they may do. */
  shareKnowledgeDocument: operation(
    `POST ${DOCUMENT}/shares`,
    ...document,
    body(z.lazy(() => z.object({ actorIds: list(uuid, 100, 1), canEdit: z.boolean() }))),
  )
    .role("VIEWER")
    .returns<{ readonly items: readonly KnowledgeCollaboration[] }>(),

  /** "reviewerMemberships" returns the given members as far as they may review; "members" searches them. */
  listKnowledgeMembers: operation(
    `POST ${KNOWLEDGE_BASE}/office/members`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          view: z.enum(["reviewerMemberships", "members"]),
          actorIds: z.optional(actorIds),
          query: z.optional(boundedString(100)),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<{ readonly items: readonly { readonly id: string; readonly displayName: string }[] }>(),

  /** Makes documents of files that have arrived, or new versions of documents. */
  importKnowledgeSources: operation(
    `POST ${KNOWLEDGE_BASE}/sources/import`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          libraryId,
          folderId,
          /** Publishes at once; only for who manages the library. */
          maintenance: z.boolean(),
          /** Hands them to the reviewers at once. */
          submit: z.boolean(),
          items: list(
            z.object({
              sourceId: uuid,
              title: z.optional(title),
              /** The document of which this is the next version. */
              replaces: z.optional(z.object({ id: uuid, rowVersion: count })),
            }),
            MAX_BATCH,
            1,
          ),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<KnowledgeImportResult>(),
  discardKnowledgeSources: operation(
    `POST ${KNOWLEDGE_BASE}/sources/discard`,
    ...workspace,
    body(z.lazy(() => z.object({ sourceIds: list(uuid, MAX_BATCH, 1) }))),
  ).role("VIEWER"),
  /** Checks that the page may be captured into the library. Once there is a document, it gives the upload's token. */
  authorizeKnowledgeCapture: operation(
    `POST ${KNOWLEDGE_BASE}/sources/local-capture/authorize`,
    ...workspace,
    body(captureSchema),
  )
    .role("VIEWER")
    .returns<{ readonly sourceToken?: string }>(),
  /** For the web application, whose page then asks the desktop. */
  issueKnowledgeTicket: operation(
    `POST ${KNOWLEDGE_BASE}/sources/local-ticket`,
    ...workspace,
    body(localOperation),
  )
    .role("VIEWER")
    .returns<{ readonly ticket: string; readonly expiresAt: string }>(),
  /** For the desktop, which acts only on a ticket of the same member, page and operation. */
  redeemKnowledgeTicket: operation(
    `POST ${KNOWLEDGE_BASE}/sources/local-redeem`,
    ...workspace,
    body(
      z.lazy(() =>
        z.object({
          ticket: boundedString(200, 1),
          origin: boundedString(300, 1),
          operation: boundedString(40, 1),
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<{ readonly ok: true }>(),

  // Administration.
  createKnowledgeLibrary: operation(`POST ${ADMIN_LIBRARIES}`, ...workspace, body(librarySchema))
    .creates()
    .role("VIEWER")
    .returns<KnowledgeLibrary>(),
  updateKnowledgeLibrary: operation(
    `POST ${ADMIN_LIBRARIES}/{libraryId}`,
    ...workspace,
    "libraryId",
    body(z.lazy(() => z.object({ version: count, ...libraryFields() }))),
  )
    .role("VIEWER")
    .returns<KnowledgeLibrary>(),
  /** Only an empty one goes; documents in the recycle bin count too. */
  deleteKnowledgeLibrary: operation(
    `POST ${ADMIN_LIBRARIES}/{libraryId}/delete`,
    ...workspace,
    "libraryId",
    body(z.lazy(() => z.object({ version: count }))),
  ).role("VIEWER"),
  getKnowledgeLibraryFolders: operation(
    `GET ${ADMIN_LIBRARIES}/{libraryId}/folders`,
    ...workspace,
    "libraryId",
  ).returns<KnowledgeFolderList>(),
  changeKnowledgeLibraryFolders: operation(
    `POST ${ADMIN_LIBRARIES}/{libraryId}/folders`,
    ...workspace,
    "libraryId",
    body(folderMutation),
  )
    .creates()
    .role("VIEWER")
    .returns<KnowledgeFolderList>(),
  getKnowledgeSettings: operation(
    `GET ${KNOWLEDGE_BASE}/admin/settings`,
    ...workspace,
  ).returns<KnowledgeSettings>(),
  updateKnowledgeSettings: operation(
    `POST ${KNOWLEDGE_BASE}/admin/settings`,
    ...workspace,
    body(settingsSchema),
  )
    .role("ADMIN")
    .returns<KnowledgeSettings>(),
  listKnowledgeSearchFeedback: operation(
    `GET ${KNOWLEDGE_BASE}/admin/search-feedback`,
    ...workspace,
    "page",
    "pageSize",
  )
    .role("ADMIN")
    .returns<KnowledgePage<KnowledgeSearchFeedback>>(),
  listKnowledgeContributions: operation(
    `GET ${KNOWLEDGE_BASE}/admin/contributions`,
    ...workspace,
    "page",
    "pageSize",
  )
    .role("ADMIN")
    .returns<KnowledgePage<KnowledgeContribution>>(),
};

/** What the host sends by itself, as neither is JSON. */
export const knowledgeUploadOperations = {
  rateKnowledgeSearchWithPictures: operation(
    `POST ${KNOWLEDGE_BASE}/search/feedback-form`,
    ...workspace,
    header("Content-Type"),
    streamedBody,
  )
    .role("VIEWER")
    .returns<{ readonly id: string }>(),
  uploadKnowledgeFile: operation(
    `POST ${KNOWLEDGE_BASE}/sources/upload`,
    ...workspace,
    header("Content-Type"),
    streamedBody,
  )
    .role("VIEWER")
    .returns<KnowledgeSourceRecord>(),
  uploadKnowledgeMedia: operation(
    `POST ${KNOWLEDGE_BASE}/sources/media-upload`,
    ...workspace,
    "libraryId",
    "maintenance",
    "filename",
    header("Content-Length"),
    streamedBody,
  )
    .role("VIEWER")
    .returns<KnowledgeSourceRecord>(),
};
