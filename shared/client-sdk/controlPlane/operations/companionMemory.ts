import * as z from "zod/mini";
import {
  companionMemoryRequestSchema,
  memoryExtractionSchema,
  type PersonalMemoryCandidate,
} from "../../digitalCompanion/memory/requests.ts";
import { filled } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";
import { uploadRequest, type UploadGrant } from "./files.ts";

const MEMORY = "/v1/workspaces/{workspaceId}/companion-memory";

/** The longest list of facts, in the characters of its JSON text. */
export const MAX_COMPANION_MEMORIES_LENGTH = 3_000_000;
/** A character can take four bytes, and quotes are escaped once more. */
const MAX_LIST_BYTES = 4 * MAX_COMPANION_MEMORIES_LENGTH;
const MAX_REQUEST_BYTES = 2 * 1024 * 1024;

const text = (max: number) => z.string().check(z.maxLength(max));

/** What a member's companion remembers. It is the member's own, so viewers may change theirs too. */
export const companionMemoryOperations = {
  /** The facts of the workspace and the account as JSON text. */
  getTodayCompanionMemoriesV1: operation(`GET ${MEMORY}/facts`, "workspaceId").returns<{
    readonly memories: string;
    readonly version: number;
  }>(),
  updateTodayCompanionMemoriesV1: operation(
    `PUT ${MEMORY}/facts`,
    "workspaceId",
    entityTag,
    body(z.lazy(() => z.object({ memories: text(MAX_COMPANION_MEMORIES_LENGTH) }))),
  )
    .role("VIEWER")
    .maxBody(MAX_LIST_BYTES)
    .returns<{ readonly memories: string; readonly version: number }>(),
  /** The revisions of all facts by their ids, and the facts that the caller doesn't know in that revision. */
  syncTodayCompanionFactsV1: operation(
    `POST ${MEMORY}/facts:sync`,
    "workspaceId",
    body(z.lazy(() => z.object({ known: text(MAX_REQUEST_BYTES) }))),
  )
    .role("VIEWER")
    .maxBody(MAX_REQUEST_BYTES)
    .returns<{ readonly manifest: string; readonly changed: string; readonly version: number }>(),
  /** Answers according to the request's operation. */
  requestCompanionMemoryV1: operation(
    `POST ${MEMORY}/requests`,
    "workspaceId",
    body(companionMemoryRequestSchema),
  )
    .role("VIEWER")
    // Learning waits for a model.
    .timeout(120_000)
    .maxBody(MAX_REQUEST_BYTES)
    .returns<unknown>(),
  /** Finds facts in what the member said, and stores nothing: for desktops that keep them by themselves. */
  extractPersonalCompanionMemoriesV2: operation(
    "POST /v2/tenants/{tenantId}/workspaces/{workspaceId}/companion-memory:extract",
    "tenantId",
    "workspaceId",
    body(memoryExtractionSchema),
  )
    .role("VIEWER")
    .timeout(120_000)
    .maxBody(MAX_REQUEST_BYTES)
    .returns<{ readonly candidates: readonly PersonalMemoryCandidate[] }>(),
  authorizeCompanionMemoryUploadV1: operation(
    `POST ${MEMORY}/documents:authorize`,
    "workspaceId",
    body(uploadRequest),
  )
    .role("VIEWER")
    .returns<UploadGrant>(),
  /** Has the companion learn from a committed file; repeating it changes nothing. */
  registerCompanionMemoryDocumentV1: operation(
    `POST ${MEMORY}/documents`,
    "workspaceId",
    body(z.lazy(() => z.object({ fileId: filled(128) }))),
  )
    .role("VIEWER")
    .timeout(120_000)
    .returns<{ readonly id: string; readonly name: string }>(),
};
