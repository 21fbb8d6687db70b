/*
 * Declares the requests about agents' memory and knowledge as data: which arguments each takes,
 * how they are read, and what comes back. Small argument groups are defined once and spread into
 * the requests, so a field has the same name and reader wherever it is used. The two exported
 * tables combine these groups with the helpers of the IPC contract. A request's `returns` states
 * the type of its answer.
 */
import type { Page } from "@corvane/client-sdk/agents/directory.ts";
import {
  KNOWLEDGE_DECISIONS,
  RETRIEVAL_MODES,
  type KnowledgeFolderFiles,
  type KnowledgeGraph,
  type KnowledgeLibraryEntry,
  type KnowledgePreview,
  type KnowledgeRetrievalResult,
  type KnowledgeSource,
  type KnowledgeUploadPolicy,
} from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentKnowledgeChunk } from "@corvane/client-sdk/agents/knowledgeChunks.ts";
import type { UploadGrant } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  argument,
  byDefault,
  first,
  flag,
  integer,
  namedRequest,
  oneOf,
  optional,
  orNone,
  orNull,
  parsed,
  record,
  recordReader,
  request,
  sentAs,
  spread,
  text,
} from "../ipc/contract.ts";
import { readFiniteNumber, readString } from "../ipc/payload.ts";
import {
  listReader,
  omittable,
  readAgentKnowledgeFile,
  readAgentMemoryCorrection,
  readAgentMemoryPolicy,
  readAgentMemorySnapshot,
  readKnowledgeVisibility,
  texts,
} from "./payloadFields.ts";

/**
 * Shared by nearly all requests here, directly or as the first member of a group below.
 */
const workspace = text("workspaceId");
/**
 * The version that the caller last saw. Which object it belongs to depends on the request: a
 * memory, a source, a chunk or a graph node, for example.
 */
const version = integer("expectedVersion");
/**
 * `as const` makes this a tuple, so spreading it into a request keeps the type and place of each
 * argument.
 */
const employee = [workspace, text("employeeId")] as const;
/**
 * Ends with the version, so a request that spreads it must not add `version` again. `employee` and
 * `source` don't include one.
 */
const candidate = [workspace, text("candidateId"), version] as const;

/**
 * Each of these changes a memory, its snapshot or its policy, and each carries the expected
 * version. Corrections, snapshots and policies are objects with a reader of their own; the rest
 * are plain fields.
 */
export const memoryRequests = {
  promoteMemory: request(...candidate),
  correctAndPromoteMemory: request(...candidate, parsed("correction", readAgentMemoryCorrection)),
  rejectMemory: request(...candidate, text("reason")),
  invalidateMemory: request(workspace, text("memoryId"), version, text("reason")),
  updateMemorySnapshot: request(...employee, version, parsed("input", readAgentMemorySnapshot)),
  updateMemoryPolicy: request(...employee, version, parsed("input", readAgentMemoryPolicy)),
};

/**
 * Names one knowledge source. Requests that change its state add `version`, while those that
 * process or read it do without.
 */
const source = [workspace, text("sourceId")] as const;
/**
 * The locale travels with the page number and size, so every paged query spreads all three.
 */
const page = [integer("page"), integer("pageSize"), text("locale")] as const;
/**
 * Adds a search text to the paging, and a library or folder that may be left out. Document and
 * source queries share it, and the latter append their own filters.
 */
const documentQuery = [
  text("query"),
  ...page,
  omittable(text("libraryId")),
  omittable(text("folderId")),
] as const;
/**
 * Uploading and previewing read the same input, so a file that can be previewed has the right
 * shape for the upload too.
 */
const file = parsed("input", readAgentKnowledgeFile);
/**
 * One fixed set of decisions serves both nodes and edges of the graph.
 */
const decision = oneOf("decision", KNOWLEDGE_DECISIONS);

/**
 * Builds an optional list of ids under the given name. A list that is left out becomes an empty
 * one, so a caller that just adds folders needn't send empty lists for the removals.
 */
const ids = <const Key extends string>(key: Key) =>
  first(byDefault([], optional(orNull(orNone(texts(key))))));

/**
 * Null and undefined mean the same here, no selection. `??` turns null into undefined, so the
 * field is omitted; a real selection passes unchanged.
 */
const folderFiles = sentAs(
  (selection: KnowledgeFolderFiles | null | undefined) => selection ?? undefined,
  omittable(record("folderFiles", text("libraryId"), text("folderId"), text("query"), texts("excluded"))),
);

/**
 * Reads the mode as a string and then checks it against the known ones, which also narrows its
 * type. Any other string is refused with an error before the request goes on. The retrieval test
 * wraps this in `orNull`, so null is accepted there in place of a mode.
 */
const retrievalMode = argument("mode", (payload, key) => {
  const mode = readString(payload, key);
  if (!isOneOf(mode, RETRIEVAL_MODES)) throw new Error("DESKTOP_AGENT_KNOWLEDGE_RETRIEVAL_TEST_INVALID");
  return mode;
});

/**
 * Libraries, folders and documents are all listed as entries of this one type, so the three
 * listings can share it.
 */
type LibraryPage = Page<KnowledgeLibraryEntry>;

/**
 * Listings and reads state their answer's type with `returns`; most changes don't. Associating
 * documents uses `namedRequest`, as it has many lists of the same type that would be easy to mix
 * up by position. The two graph reviews set their request name with `as`, so renaming their keys
 * here leaves that name alone.
 */
export const knowledgeRequests = {
  digitalEmployeeLibraries: request(
    ...employee,
    first(record("query", oneOf("scope", ["bound", "all"]), text("query"), ...page)),
  ).returns<LibraryPage>(),
  bindDigitalEmployeeLibrary: request(...employee, text("libraryId"), first(flag("bound"))),
  digitalEmployeeKnowledgeFolders: request(
    ...employee,
    text("libraryId"),
    record("query", ...page, omittable(text("parentId"))),
  ).returns<LibraryPage>(),
  digitalEmployeeKnowledgeDocuments: request(
    ...employee,
    record("query", ...documentQuery),
  ).returns<LibraryPage>(),
  associateDigitalEmployeeKnowledgeDocuments: namedRequest(
    ...employee,
    first(texts("documentIds")),
    ids("folderIds"),
    ids("removedFolderIds"),
    ids("libraryIds"),
    ids("removedLibraryIds"),
    first(folderFiles),
    ids("removedDocumentIds"),
  ),
  digitalEmployeeKnowledgeSources: request(
    ...employee,
    first(
      record(
        "query",
        ...documentQuery,
        omittable(text("view")),
        omittable(text("container")),
        omittable(oneOf("part", ["directories", "files"])),
      ),
    ),
  ).returns<Page<KnowledgeSource>>(),
  knowledgeUploadPolicy: request(workspace).returns<KnowledgeUploadPolicy>(),
  saveKnowledgeUploadPolicy: request(
    workspace,
    first(record("input", texts("allowedExtensions"), integer("maxFileBytes"), integer("maxFiles"), version)),
  ).returns<KnowledgeUploadPolicy>(),
  /** `sha256` is in lower-case hexadecimal. */
  authorizeKnowledgeUploadBatch: request(
    ...employee,
    parsed(
      "files",
      listReader(recordReader(text("fileName"), text("mediaType"), integer("length"), text("sha256"))),
    ),
  ).returns<readonly UploadGrant[]>(),
  uploadKnowledgeSource: request(...employee, file),
  previewKnowledgeSource: request(...employee, file).returns<KnowledgePreview>(),
  processKnowledgeSource: request(...source),
  listKnowledgeChunks: request(...source).returns<readonly AgentKnowledgeChunk[]>(),
  /** The version is the chunk's. */
  updateKnowledgeChunk: request(...source, text("chunkId"), version, text("content")),
  deleteKnowledgeChunk: request(...source, text("chunkId"), version),
  getKnowledgeSourceGraph: request(...source).returns<KnowledgeGraph>(),
  testKnowledgeRetrieval: request(
    ...employee,
    text("query"),
    integer("topK"),
    first(
      spread(
        orNull(retrievalMode),
        orNull(texts("sourceIds", 100)),
        orNull(argument("minimumScore", readFiniteNumber)),
      ),
    ),
  ).returns<KnowledgeRetrievalResult>(),
  retryKnowledgeSource: request(...source, version),
  terminateKnowledgeSource: request(...source, version),
  updateKnowledgeSourceAccess: request(
    ...source,
    version,
    argument("visibility", readKnowledgeVisibility),
    texts("actorIds", 200),
  ),
  archiveKnowledgeSource: request(...source, version),
  restoreKnowledgeSource: request(...source, version),
  deleteKnowledgeSource: request(...source, version),
  reviewKnowledgeGraphNode: request(workspace, text("nodeId"), version, decision).as("review-knowledge-node"),
  reviewKnowledgeGraphEdge: request(workspace, text("edgeId"), version, decision).as("review-knowledge-edge"),
};
