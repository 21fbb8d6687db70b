import type { MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import type { WorkbenchPromptSuggestionRequest } from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import type { WorkbenchUiRequest, WorkbenchUiResult } from "@corvane/client-sdk/workbench/ui.ts";
import {
  argument,
  first,
  flag,
  integer,
  notDerived,
  optional,
  parsed,
  rawPayload,
  recordPayload,
  request,
  requestGroup,
  sentAs,
  spread,
  text,
} from "../ipc/contract.ts";
import { readStringArrayWithoutCountLimit } from "../ipc/payload.ts";
import type {
  AgenticCliDetection,
  AvailableCommand,
  RuntimeCapabilities,
  WorkbenchPermissionRequest,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { StagedWorkbenchAttachment, WorkbenchFileContent, WorkbenchResourcePreview } from "./files.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchHistoryPage } from "@corvane/client-sdk/workbench/historyPages.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import { readWorkbenchApprovalPolicy } from "./payloadFields.ts";
import {
  readWorkbenchAttachmentCheck,
  readWorkbenchAttachmentRequest,
  readWorkbenchAttachmentSelection,
  readWorkbenchAttachmentStageRequest,
  readWorkbenchGoalControl,
  readWorkbenchModelSetupRequest,
  readWorkbenchNativeAttachmentRequest,
  readWorkbenchPermissionDecision,
  readWorkbenchRecoveryRequest,
  readWorkbenchRequest,
  readWorkbenchResourceRequest,
} from "./payloads.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchQueuedMessage,
  WorkbenchSessionPage,
} from "@corvane/client-sdk/workbench/sessions.ts";

const workspaceId = text("workspaceId");
const sessionId = text("sessionId");
const inDirectory = request(recordPayload(readWorkbenchModelSetupRequest));
const forResource = request(recordPayload(readWorkbenchResourceRequest));
const sessionIds = argument<"sessionIds", readonly string[]>("sessionIds", readStringArrayWithoutCountLimit);

/** An empty query is not sent. */
const query = optional(text("query"));
const listQuery: typeof query = { ...query, put: (payload, input) => query.put(payload, input || undefined) };

/** A session that a request returns holds only its newest history entries; `historyPage` reads the rest. */
export const workbenchRequests = requestGroup("workbench", {
  detect: request().returns<AgenticCliDetection>(),
  configureModel: inDirectory,
  commands: inDirectory.returns<readonly AvailableCommand[]>(),
  runtimeCapabilities: inDirectory.returns<RuntimeCapabilities>(),

  pickAttachments: request(recordPayload(readWorkbenchAttachmentRequest)).returns<
    readonly StagedWorkbenchAttachment[]
  >(),
  stageNativeAttachment: request(recordPayload(readWorkbenchNativeAttachmentRequest)).returns<
    readonly StagedWorkbenchAttachment[]
  >(),
  stageAttachments: request(recordPayload(readWorkbenchAttachmentStageRequest)).returns<
    readonly StagedWorkbenchAttachment[]
  >(),
  discardAttachments: request(recordPayload(readWorkbenchAttachmentSelection)),
  /** The ids of those that have to be chosen again before they can be sent. */
  missingAttachments: request(recordPayload(readWorkbenchAttachmentCheck)).returns<readonly string[]>(),

  openResource: forResource,
  copyResource: forResource,
  revealResource: forResource,
  previewResource: forResource.returns<WorkbenchResourcePreview | null>(),
  /** Another text after each change of the file. */
  resourceVersion: forResource.returns<string>(),
  readResource: forResource.returns<WorkbenchFileContent>(),
  /** False when the user cancels. */
  saveResource: forResource.returns<boolean>(),

  /** Summaries, without history and outputs: all, one session's, or those that changed since or belong to others' devices. */
  list: request(workspaceId, optional(sessionId), optional(integer("changedSince"))).returns<
    readonly StoredWorkbenchSession[]
  >(),
  /** Each item's history holds at most its last user message. A query needs `sessionIds`. */
  listPage: request(
    workspaceId,
    integer("page"),
    integer("pageSize"),
    optional(sessionIds),
    listQuery,
  ).returns<WorkbenchSessionPage>(),
  deleteProject: inDirectory,
  endKeptWorkOfProject: inDirectory,
  search: request(workspaceId, text("query")).returns<readonly WorkbenchSearchResult[]>(),

  /** The workspace is that of the conversation, if it isn't the current one. */
  history: request(sessionId, optional(workspaceId)).returns<readonly StructuredHistoryEntry[]>(),
  /** The host validates it, which keeps the schema library out of the bridge. */
  suggestPrompt: request(rawPayload((payload) => payload as WorkbenchPromptSuggestionRequest)).returns<
    string | null
  >(),
  historyPage: request(
    sessionId,
    spread(
      optional(integer("limit")),
      optional(integer("beforeSequence")),
      optional(integer("afterSequence")),
      optional(integer("aroundSequence")),
      optional(flag("includeNavigation")),
      optional(flag("completeTurns")),
    ),
  ).returns<WorkbenchHistoryPage>(),
  outputs: request(sessionId).returns<WorkbenchOutputSnapshot>(),
  stopCommand: request(sessionId, text("commandId")),
  /** What its agent has left running, such as a server. */
  endKeptWork: request(sessionId),
  permissions: request(sessionId, optional(workspaceId)).returns<readonly WorkbenchPermissionRequest[]>(),
  resolvePermission: request(recordPayload(readWorkbenchPermissionDecision)),

  renameSession: request(sessionId, text("title")).returns<StoredWorkbenchSession>(),
  saveSessionToProject: request(
    sessionId,
    parsed("project", readWorkbenchModelSetupRequest),
  ).returns<StoredWorkbenchSession>(),
  deleteSession: request(sessionId),
  openSessionDirectory: request(sessionId),
  updateDesensitizationEnabled: request(sessionId, flag("enabled"))
    .as("update-desensitization")
    .returns<StoredWorkbenchSession>(),
  updateApprovalPolicy: request(
    sessionId,
    argument("approvalPolicy", readWorkbenchApprovalPolicy),
  ).returns<StoredWorkbenchSession>(),
  retryMemoryConsolidation: request(sessionId, integer("sourceSequence")),
  memoryOffers: request(sessionId).returns<readonly MemoryOffer[]>(),
  /** Shares these statements of an offer, and no others. */
  answerMemoryOffer: request(
    sessionId,
    integer("sourceSequence"),
    argument<"statements", readonly string[]>("statements", readStringArrayWithoutCountLimit),
  ),

  /** Returns once the message is stored; the turn goes on in the background. */
  run: request(first(recordPayload(readWorkbenchRequest))).returns<StoredWorkbenchSession>(),
  /** Which of a page's messages these conversations hold, or one that began with it. */
  receivedMessages: request(
    workspaceId,
    sessionIds,
    argument<"clientMessageIds", readonly string[]>("clientMessageIds", readStringArrayWithoutCountLimit),
  ).returns<readonly string[]>(),
  controlGoal: request(
    sessionId,
    parsed("control", readWorkbenchGoalControl),
  ).returns<StoredWorkbenchSession>(),
  stop: request(sessionId),
  /** The messages of a queue that nothing sends any more. Those that the page has kept are dropped here. */
  returnQueuedMessages: request(
    sessionId,
    argument<"keptIds", readonly string[]>("keptIds", readStringArrayWithoutCountLimit),
  ).returns<readonly WorkbenchQueuedMessage[]>(),
  recover: request(recordPayload(readWorkbenchRecoveryRequest)).returns<StoredWorkbenchSession>(),
});

/** `workbench.ui`: screen commands that an agent is waiting on. */
export const workbenchUiRequests = notDerived(
  requestGroup(
    "workbench",
    {
      pending: request(sessionId).returns<readonly WorkbenchUiRequest[]>(),
      resolve: request(
        sessionId,
        text("requestId"),
        sentAs(
          (result: WorkbenchUiResult): unknown => result,
          parsed("result", (result) => result),
        ),
      ),
    },
    "ui-",
  ),
);
