/*
 * Declares the calls by which a workbench conversation prepares attachments, sends a message that
 * starts an orchestration, reads its launches back and cancels them. Each entry of launchRequests
 * lists the payload fields that the call takes, and the inline readers refuse a payload whose
 * lists or numbers are out of range. The session is a field of its own except for the summaries,
 * which take a list of sessions instead.
 */
import type {
  WorkbenchLaunchHistory,
  WorkbenchLaunchHistoryRequest,
  WorkbenchLaunchSummary,
  WorkbenchOrchestrationLaunch,
  WorkbenchOrchestrationMessage,
  WorkbenchOrchestrationReceipt,
} from "@corvane/client-sdk/orchestrations/launches.ts";
import type { NumberedOrchestrationPage } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { hasOnlyKeys, isCount, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { argument, flag, optional, parsed, record, request, text, unchecked } from "../ipc/contract.ts";
import { readRecord, readStringArrayWithoutCountLimit, refusePayload } from "../ipc/payload.ts";
import { page, pageSize } from "./governanceRequests.ts";

const MAX_ATTACHMENTS = 20;
const MAX_SESSIONS = 100;
/**
 * Also supplies the allowed keys and the numbers to check in readLaunchHistoryRequest, so a new
 * anchor is added here once.
 */
const ANCHORS = ["beforeSequence", "afterSequence", "aroundSequence"] as const;

const workspace = text("workspaceId");
const session = text("sessionId");

const attachments = record(
  "input",
  text("workspaceDirectory"),
  text("directoryBookmark"),
  argument("attachmentIds", (payload, key) => {
    // The reader sets no bound on the count, so it is checked here: 20 ids pass, 21 refuse the
    // payload.
    const ids = readStringArrayWithoutCountLimit(payload, key);
    return ids.length <= MAX_ATTACHMENTS ? ids : refusePayload();
  }),
  optional(flag("desensitizationEnabled")),
);
export type LaunchAttachments = ReturnType<typeof attachments.take>;

/** At most one anchor, and every number from 1. */
export function readLaunchHistoryRequest(value: unknown): WorkbenchLaunchHistoryRequest {
  const given = readRecord(value);
  const numbers = ["limit", ...ANCHORS].map((key) => given[key]);
  // With limit 50 and beforeSequence 10 the request passes. Adding afterSequence makes two anchors
  // and refuses it, as does a limit of 0.
  const isValid =
    hasOnlyKeys(given, ["limit", ...ANCHORS, "includeNavigation"]) &&
    numbers.every((number) => number === undefined || (isCount(number) && number >= 1)) &&
    ANCHORS.filter((key) => given[key] !== undefined).length <= 1 &&
    ["boolean", "undefined"].includes(typeof given["includeNavigation"]);
  return isValid ? present(given as WorkbenchLaunchHistoryRequest) : refusePayload();
}

/** Orchestrations that workbench conversations start. */
export const launchRequests = {
  /** Under the conversation's redaction policy, if its context is named. */
  prepareWorkbenchOrchestrationAttachments: request(
    workspace,
    attachments,
    optional(text("desensitizationContextId")),
  )
    .as("workbench-attachments")
    .returns<readonly string[]>(),
  sendWorkbenchOrchestration: request(workspace, session, unchecked<WorkbenchOrchestrationMessage>("message"))
    .as("workbench-send")
    .returns<WorkbenchOrchestrationReceipt>(),
  loadWorkbenchOrchestrations: request(workspace, session, page, pageSize)
    .as("workbench-load")
    .returns<NumberedOrchestrationPage<WorkbenchOrchestrationLaunch>>(),
  loadWorkbenchOrchestrationHistory: request(workspace, session, parsed("request", readLaunchHistoryRequest))
    .as("workbench-history")
    .returns<WorkbenchLaunchHistory>(),
  loadWorkbenchOrchestrationSummaries: request(
    workspace,
    argument("sessionIds", (payload, key) => {
      const ids = readStringArrayWithoutCountLimit(payload, key);
      // Unlike attachments, an empty list is refused here. One id that isn't a UUID refuses the
      // whole list.
      return ids.length >= 1 && ids.length <= MAX_SESSIONS && ids.every(isUuid) ? ids : refusePayload();
    }),
  )
    .as("workbench-summaries")
    .returns<Readonly<Record<string, WorkbenchLaunchSummary>>>(),
  cancelWorkbenchOrchestration: request(workspace, session, optional(text("runId"))).as("workbench-cancel"),
};
