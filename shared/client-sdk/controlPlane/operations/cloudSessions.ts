import * as z from "zod/mini";
import {
  cloudSessionTitle,
  cloudSessionWriteSchema,
  transcriptBatchSchema,
  type CloudHistoryPage,
  type CloudSessionPage,
  type CloudSessionRecord,
  type CloudTranscriptPage,
} from "../../cloud/sessionRecords.ts";
import { boundedString, count, integer, list, normalizedUuid, uuid } from "../../validation/schemas.ts";
import { WORKBENCH_SEARCH_QUERY_MAX_LENGTH } from "../../workbench/search.ts";
import { body, operation } from "../operation.ts";

const SESSIONS = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/workbench-sessions";
const SESSION = ["tenantId", "workspaceId", "sessionId"] as const;
/** A batch, or a single entry that is longer than one. */
const MAX_WRITE_BYTES = 32 * 1024 * 1024;
/** The local sessions are listed only after it. */
const LIST_TIMEOUT_MS = 5000;

const sessionQuery = z.lazy(() =>
  z.object({
    query: boundedString(WORKBENCH_SEARCH_QUERY_MAX_LENGTH),
    page: integer(1, 1_000_000),
    pageSize: integer(1, 100),
    sessionIds: z.optional(list(normalizedUuid, 10_000)),
  }),
);
export type CloudSessionQuery = z.infer<typeof sessionQuery>;

const historyRequest = z.lazy(() =>
  z
    .object({
      limit: z.optional(integer(1, 100)),
      beforeSequence: z.optional(count),
      afterSequence: z.optional(count),
      aroundSequence: z.optional(count),
      includeNavigation: z.optional(z.boolean()),
      completeTurns: z.optional(z.boolean()),
    })
    .check(
      z.refine(
        ({ beforeSequence, afterSequence, aroundSequence }) =>
          [beforeSequence, afterSequence, aroundSequence].filter((each) => each !== undefined).length <= 1,
      ),
    ),
);

/** A member's own conversations. Nobody else sees them, so every role may keep some. */
export const cloudSessionOperations = {
  listCloudWorkbenchSessionsV1: operation(
    `POST ${SESSIONS}:query`,
    "tenantId",
    "workspaceId",
    body(sessionQuery),
  )
    .role("VIEWER")
    .timeout(LIST_TIMEOUT_MS)
    .returns<CloudSessionPage>(),
  getCloudWorkbenchSessionV1: operation(
    `GET ${SESSIONS}/{sessionId}`,
    ...SESSION,
  ).returns<CloudSessionRecord>(),
  readCloudWorkbenchTranscriptV1: operation(
    `GET ${SESSIONS}/{sessionId}/transcript`,
    ...SESSION,
    "afterSequence",
  ).returns<CloudTranscriptPage>(),
  pageCloudWorkbenchHistoryV1: operation(
    `POST ${SESSIONS}/{sessionId}/history:page`,
    ...SESSION,
    body(historyRequest),
  )
    .role("VIEWER")
    .returns<CloudHistoryPage>(),
  stageCloudWorkbenchTranscriptV1: operation(
    `POST ${SESSIONS}/{sessionId}/transcript:stage`,
    ...SESSION,
    body(z.lazy(() => z.object({ uploadId: uuid, entries: transcriptBatchSchema }))),
  )
    .role("VIEWER")
    .maxBody(MAX_WRITE_BYTES),
  putCloudWorkbenchSessionV1: operation(
    `PUT ${SESSIONS}/{sessionId}`,
    ...SESSION,
    body(cloudSessionWriteSchema),
  )
    .role("VIEWER")
    .maxBody(MAX_WRITE_BYTES)
    .returns<CloudSessionRecord>(),
  /** Leaves the session with its holder, and a run undisturbed. */
  renameCloudWorkbenchSessionV1: operation(
    `PUT ${SESSIONS}/{sessionId}/title`,
    ...SESSION,
    body(z.lazy(() => z.object({ title: cloudSessionTitle }))),
  )
    .role("VIEWER")
    .returns<CloudSessionRecord>(),
  deleteCloudWorkbenchSessionV1: operation(`DELETE ${SESSIONS}/{sessionId}`, ...SESSION).role("VIEWER"),
};
