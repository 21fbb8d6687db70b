import * as z from "zod/mini";
import type { Page } from "../../agents/directory.ts";
import {
  KNOWLEDGE_DECISIONS,
  type KnowledgeDocumentQuery,
  type KnowledgeFolderQuery,
  type KnowledgeGraph,
  type KnowledgeLibraryEntry,
  type KnowledgeLibraryQuery,
  type KnowledgePreview,
  type KnowledgeRetrievalResult,
  type KnowledgeSource,
  type KnowledgeSourceQuery,
  type KnowledgeUploadPolicy,
} from "../../agents/knowledge.ts";
import type { AgentKnowledgeChunk } from "../../agents/knowledgeChunks.ts";
import {
  KNOWLEDGE_PREVIEW_MAX_FILE_BYTES,
  KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
  KNOWLEDGE_UPLOAD_MAX_FILES,
} from "../../agents/limits.ts";
import { chunkContent, retrievalTestSchema } from "../../agents/schemas.ts";
import {
  boundedString,
  count,
  integer,
  line,
  list,
  normalizedUuid,
  trimmed,
  uuid,
} from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";
import { EMPLOYEE, worker, workspace, WORKSPACE } from "./agents.ts";
import { uploadRequest, type UploadGrant } from "./files.ts";

const KNOWLEDGE = `${EMPLOYEE}/knowledge` as const;
const POLICY = `${WORKSPACE}/employee-knowledge-policy` as const;
const SOURCE = `${WORKSPACE}/knowledge-sources/{sourceId}` as const;
const source = [...workspace, "sourceId"] as const;
const PREVIEW_TIMEOUT_MS = 120_000;

const visibility = z.lazy(() => z.enum(["WORKSPACE", "OWNER", "CUSTOM"]));
const actorIds = z.lazy(() => list(normalizedUuid, 200));
const review = <const Collection extends string>(collection: Collection) =>
  operation(
    `POST ${WORKSPACE}/${collection}/{elementId}:review`,
    ...workspace,
    "elementId",
    entityTag,
    body(z.lazy(() => z.object({ decision: z.enum(KNOWLEDGE_DECISIONS) }))),
  );

const policySchema = z.lazy(() =>
  z.object({
    allowedExtensions: list(line(20), 100, 1),
    maxFileBytes: integer(1, KNOWLEDGE_SOURCE_MAX_FILE_BYTES),
    maxFiles: integer(1, KNOWLEDGE_UPLOAD_MAX_FILES),
    expectedVersion: count,
  }),
);

const associated = z.lazy(() => list(uuid, 500));

type LibraryPage = Page<KnowledgeLibraryEntry>;

export const employeeKnowledgeOperations = {
  getEmployeeKnowledgeUploadPolicyV1: operation(
    `GET ${POLICY}`,
    ...workspace,
  ).returns<KnowledgeUploadPolicy>(),
  updateEmployeeKnowledgeUploadPolicyV1: operation(`PUT ${POLICY}`, ...workspace, body(policySchema))
    .role("ADMIN")
    .returns<KnowledgeUploadPolicy>(),
  authorizeDigitalEmployeeKnowledgeUploadV1: operation(
    `POST ${KNOWLEDGE}/uploads:authorize`,
    ...worker,
    body(uploadRequest),
  ).returns<UploadGrant>(),
  authorizeEmployeeKnowledgeUploadBatchV1: operation(
    `POST ${KNOWLEDGE}/uploads:authorize-batch`,
    ...worker,
    body(z.lazy(() => z.object({ files: list(uploadRequest, KNOWLEDGE_UPLOAD_MAX_FILES, 1) }))),
  ).returns<{ readonly items: readonly UploadGrant[] }>(),
  registerDigitalEmployeeKnowledgeSourceV1: operation(
    `POST ${KNOWLEDGE}/sources`,
    ...worker,
    body(
      z.lazy(() =>
        z.object({
          fileId: uuid,
          displayName: trimmed(255),
          recallVisibility: visibility,
          recallActorIds: actorIds,
        }),
      ),
    ),
  ).returns<KnowledgeSource>(),
  previewDigitalEmployeeKnowledgeContentV1: operation(
    `POST ${KNOWLEDGE}:preview`,
    ...worker,
    body(
      z.lazy(() => z.object({ displayName: trimmed(255), mediaType: line(255), contentBase64: z.string() })),
    ),
  )
    .maxBody(1.5 * KNOWLEDGE_PREVIEW_MAX_FILE_BYTES)
    .timeout(PREVIEW_TIMEOUT_MS)
    .returns<KnowledgePreview>(),
  digitalEmployeeKnowledgeSources: operation(
    `GET ${KNOWLEDGE}/sources`,
    ...worker,
    query<KnowledgeSourceQuery>(),
  ).returns<Page<KnowledgeSource>>(),
  testDigitalEmployeeKnowledgeRetrievalV1: operation(
    `POST ${KNOWLEDGE}:test`,
    ...worker,
    body(retrievalTestSchema),
  )
    .role("ADMIN")
    .returns<KnowledgeRetrievalResult>(),

  /** Processes it again, which discards the edits of its chunks. */
  processDigitalEmployeeKnowledgeSourceV1: operation(`POST ${SOURCE}:process`, ...source),
  retryDigitalEmployeeKnowledgeSourceV1: operation(`POST ${SOURCE}:retry`, ...source, entityTag),
  terminateDigitalEmployeeKnowledgeSourceV1: operation(`POST ${SOURCE}:terminate`, ...source, entityTag),
  archiveDigitalEmployeeKnowledgeSourceV1: operation(`POST ${SOURCE}:archive`, ...source, entityTag),
  restoreDigitalEmployeeKnowledgeSourceV1: operation(`POST ${SOURCE}:restore`, ...source, entityTag),
  deleteDigitalEmployeeKnowledgeSourceV1: operation(`DELETE ${SOURCE}`, ...source, entityTag),
  updateDigitalEmployeeKnowledgeSourceAccessV1: operation(
    `PUT ${SOURCE}/access`,
    ...source,
    entityTag,
    body(z.lazy(() => z.object({ visibility, actorIds }))),
  ),
  listDigitalEmployeeKnowledgeChunksV1: operation(`GET ${SOURCE}/chunks`, ...source).returns<
    readonly AgentKnowledgeChunk[]
  >(),
  updateDigitalEmployeeKnowledgeChunkV1: operation(
    `PUT ${SOURCE}/chunks/{chunkId}`,
    ...source,
    "chunkId",
    entityTag,
    body(z.lazy(() => z.object({ content: chunkContent }))),
  ),
  deleteDigitalEmployeeKnowledgeChunkV1: operation(
    `DELETE ${SOURCE}/chunks/{chunkId}`,
    ...source,
    "chunkId",
    entityTag,
  ),
  getDigitalEmployeeKnowledgeSourceGraphV2: operation(
    "GET /v2/tenants/{tenantId}/workspaces/{workspaceId}/knowledge-sources/{sourceId}/graph",
    ...source,
    "sourceOnly",
  ).returns<KnowledgeGraph>(),
  reviewDigitalEmployeeKnowledgeNodeV1: review("knowledge-nodes"),
  reviewDigitalEmployeeKnowledgeEdgeV1: review("knowledge-edges"),
};

/** What an employee knows of the workspace's libraries. Who asks sees only what they may read themselves. */
export const employeeLibraryOperations = {
  digitalEmployeeLibraries: operation(
    `GET ${KNOWLEDGE}/libraries`,
    ...worker,
    query<KnowledgeLibraryQuery>(),
  ).returns<LibraryPage>(),
  bindDigitalEmployeeLibrary: operation(
    `PUT ${KNOWLEDGE}/libraries/{libraryId}`,
    ...worker,
    "libraryId",
    "bound",
  ),
  digitalEmployeeKnowledgeFolders: operation(
    `GET ${KNOWLEDGE}/libraries/{libraryId}/folders`,
    ...worker,
    "libraryId",
    query<KnowledgeFolderQuery>(),
  ).returns<LibraryPage>(),
  digitalEmployeeKnowledgeDocuments: operation(
    `GET ${KNOWLEDGE}/documents`,
    ...worker,
    query<KnowledgeDocumentQuery>(),
  ).returns<LibraryPage>(),
  associateDigitalEmployeeKnowledgeDocuments: operation(
    `POST ${KNOWLEDGE}/documents:associate`,
    ...worker,
    body(
      z.lazy(() =>
        z.object({
          documentIds: associated,
          removedDocumentIds: z.optional(associated),
          folderIds: associated,
          removedFolderIds: associated,
          libraryIds: associated,
          removedLibraryIds: associated,
          /** All documents that a search in a folder finds, but these. */
          folderFiles: z.optional(
            z.object({ libraryId: uuid, folderId: uuid, query: boundedString(100), excluded: associated }),
          ),
        }),
      ),
    ),
  ),
};
