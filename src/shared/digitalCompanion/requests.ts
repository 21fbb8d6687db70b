import type {
  CompanionMemoryDocument,
  CompanionMemoryDocumentUpload,
  CompanionMemoryRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import {
  companionMemoryKinds,
  type CompanionMatterLifecycle,
} from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchApprovalPolicy,
} from "@corvane/client-sdk/workbench/sessions.ts";
import {
  argument,
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  record,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
  unchecked,
  uncheckedRecord,
  type Argument,
  type Field,
} from "../ipc/contract.ts";
import { readFiniteNumber, readStringArrayMaximum, readString, refusePayload } from "../ipc/payload.ts";
import type { StagedWorkbenchAttachment } from "../workbench/files.ts";
import { workbenchMcpIds } from "../workbench/mcpIds.ts";
import {
  readWorkbenchApprovalPolicy,
  readWorkbenchMessageDelivery,
  readWorkbenchRunMode,
} from "../workbench/payloadFields.ts";
import {
  clientMessageId,
  readWorkbenchAttachmentFiles,
  readWorkbenchAttachmentIds,
  readWorkbenchModelSelection,
  readWorkbenchReasoningEffort,
  parseWorkbenchSpeechFileReferences,
} from "../workbench/payloads.ts";
import {
  desktopDigitalCompanionAvatars,
  desktopDigitalCompanionPersonalities,
  DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT,
  DIGITAL_COMPANION_MEMORY_LIMIT,
  type CompanionChatWindowState,
  type CompanionConversationSummary,
  type CompanionMemoryChange,
  type DigitalCompanionConversation,
  type DigitalCompanionPreviewRequest,
  type DigitalCompanionSnapshot,
  type MemoryImportPreview,
  type MemoryImportResult,
} from "./types.ts";

const workspaceId = text("workspaceId");
const sessionId = text("sessionId");
const memoryId = text("memoryId");

function readExcludedIndexes(value: unknown): readonly number[] {
  const isValid =
    Array.isArray(value) &&
    value.length <= DIGITAL_COMPANION_MEMORY_LIMIT &&
    new Set(value).size === value.length &&
    value.every(
      (index) => Number.isSafeInteger(index) && index >= 1 && index <= DIGITAL_COMPANION_MEMORY_LIMIT,
    );
  return isValid ? (value as number[]) : refusePayload();
}

/** The service parses the matter, which keeps its schema out of the bridge. */
const readChange = recordReader(
  text("id"),
  oneOf("kind", companionMemoryKinds),
  text("summary"),
  text("content"),
  optional(text("matterRef")),
  optional(parsed("lifecycle", (value) => value as CompanionMatterLifecycle)),
);

const readChanges = (value: unknown): readonly ReturnType<typeof readChange>[] =>
  Array.isArray(value) && value.length > 0 && value.length <= DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT
    ? value.map(readChange)
    : refusePayload();

const memoryIds = argument<"memoryIds", readonly string[]>("memoryIds", (payload, key) =>
  readStringArrayMaximum(payload, key, DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT),
);

function readResponseStyle(payload: unknown, key: string): "concise" {
  if (readString(payload, key) !== "concise") throw new Error("DIGITAL_COMPANION_RESPONSE_STYLE_INVALID");
  return "concise";
}

/** Sent only when it says something. */
const unlessEmpty = <Key extends string, Input extends readonly unknown[] | boolean, Parsed>(
  field: Field<Key, Input, Parsed>,
): Field<Key, Input | undefined, Parsed | undefined> => {
  const sent = optional(field);
  const isEmpty = (input: Input | undefined) =>
    input === false || (Array.isArray(input) && input.length === 0);
  return { ...sent, put: (payload, input) => sent.put(payload, isEmpty(input) ? undefined : input) };
};

const readFilePreview = recordReader(workspaceId, oneOf("kind", ["file"]), text("name"), text("path"));
const readPagePreview = recordReader(workspaceId, oneOf("kind", ["browser"]), text("title"), text("url"));

/** Which fields there are depends on the kind. */
const previewRequest: Argument<DigitalCompanionPreviewRequest> = {
  put: (payload, input) => Object.assign(payload, input),
  take(payload) {
    const read = readString(payload, "kind") === "file" ? readFilePreview : readPagePreview;
    const { workspaceId: _, ...preview } = read(payload);
    return preview;
  },
};

/** Whoever leaves it out is never asked, so the types have each page say it. */
const approvalPolicy: Field<"approvalPolicy", WorkbenchApprovalPolicy> = byDefault(
  "never",
  argument("approvalPolicy", readWorkbenchApprovalPolicy),
);

const configuration = [
  flag("enabled"),
  text("name"),
  text("mission"),
  oneOf("personality", desktopDigitalCompanionPersonalities),
  oneOf("avatar", desktopDigitalCompanionAvatars),
] as const;

export const digitalCompanionRequests = requestGroup("digitalCompanion", {
  load: request(workspaceId).returns<DigitalCompanionSnapshot>(),
  /** After the member's preferences were saved elsewhere. */
  synchronizePersonalPreferences: request(workspaceId).returns<DigitalCompanionSnapshot>(),
  /** `seen` is what the user was shown, so that only what they have changed is written. */
  update: request(
    workspaceId,
    spread(...configuration),
    record("seen", ...configuration),
  ).returns<DigitalCompanionSnapshot>(),

  conversation: request(workspaceId).returns<DigitalCompanionConversation>(),
  /** The home page's conversation, or that about a to-do. */
  conversationPage: request(
    workspaceId,
    optional(integer("beforeSequence")),
    optional(sessionId),
    optional(text("todoId")),
  ).returns<DigitalCompanionConversation>(),
  listConversations: request(workspaceId).returns<readonly CompanionConversationSummary[]>(),
  archiveConversation: request(workspaceId, sessionId),
  restoreConversation: request(workspaceId, sessionId),
  openConversation: request(workspaceId, sessionId).returns<DigitalCompanionConversation>(),
  newConversation: request(workspaceId).returns<DigitalCompanionConversation>(),

  pickAttachments: request(workspaceId).returns<readonly StagedWorkbenchAttachment[]>(),
  stageAttachments: request(workspaceId, parsed("files", readWorkbenchAttachmentFiles)).returns<
    readonly StagedWorkbenchAttachment[]
  >(),
  send: request(
    workspaceId,
    text("prompt"),
    optional(parsed("model", readWorkbenchModelSelection)),
    spread(
      text("userText"),
      optional(clientMessageId),
      optional(integer("writtenAt")),
      optional(argument("responseStyle", readResponseStyle)),
      optional(argument("mode", readWorkbenchRunMode)),
      approvalPolicy,
      unlessEmpty(argument<"attachmentIds", readonly string[]>("attachmentIds", readWorkbenchAttachmentIds)),
      optional(parsed("mcpServerIds", workbenchMcpIds)),
      optional(argument("reasoningEffort", readWorkbenchReasoningEffort)),
      optional(sessionId),
      optional(argument("delivery", readWorkbenchMessageDelivery)),
      optional(argument("speechFileReferences", parseWorkbenchSpeechFileReferences)),
      optional(flag("desensitizationEnabled")),
      optional(text("desensitizationContextId")),
      unlessEmpty(flag("sensitivePromptConfirmed")),
      optional(parsed("homeContext", (value) => value)),
    ),
  ).returns<DigitalCompanionConversation>(),
  recover: request(
    workspaceId,
    sessionId,
    spread(
      optional(argument("responseStyle", readResponseStyle)),
      optional(parsed("model", readWorkbenchModelSelection)),
      optional(argument("reasoningEffort", readWorkbenchReasoningEffort)),
      optional(parsed("homeContext", (value) => value)),
    ),
  ).returns<StoredWorkbenchSession>(),
  stop: request(workspaceId, optional(sessionId)),

  /** False when the user cancels. */
  exportMemory: request(workspaceId).returns<boolean>(),
  /** Undefined when the user cancels. */
  pickMemoryImport: request(workspaceId).returns<MemoryImportPreview | undefined>(),
  importMemory: request(
    workspaceId,
    text("importId"),
    optional(parsed("excludedIndexes", readExcludedIndexes)),
  ).returns<MemoryImportResult>(),
  setMemoryLearningEnabled: request(workspaceId, flag("enabled"))
    .as("set-memory-learning")
    .returns<DigitalCompanionSnapshot>(),
  updateMemory: request(
    workspaceId,
    memoryId,
    spread(text("summary"), text("content"), flag("pinned")),
  ).returns<DigitalCompanionSnapshot>(),
  deleteMemory: request(workspaceId, memoryId).returns<DigitalCompanionSnapshot>(),
  updateMemoryRecord: request(
    workspaceId,
    parsed("changes", readChanges),
  ).returns<DigitalCompanionSnapshot>(),
  deleteMemoryRecord: request(workspaceId, memoryIds).returns<DigitalCompanionSnapshot>(),
  memoryChanges: request(workspaceId, sessionId).returns<readonly CompanionMemoryChange[]>(),
  /** Takes back that it was remembered: what it has replaced is there again. */
  unrememberMemory: request(workspaceId, memoryId).returns<DigitalCompanionSnapshot>(),
  /** Takes back that they were forgotten. */
  restoreMemories: request(
    workspaceId,
    argument<"memoryIds", readonly string[]>("memoryIds", (payload, key) =>
      readStringArrayMaximum(payload, key, DIGITAL_COMPANION_MEMORY_LIMIT),
    ),
  ).returns<DigitalCompanionSnapshot>(),

  movePet: request(workspaceId, spread(argument("x", readFiniteNumber), argument("y", readFiniteNumber))),
  openChat: request(workspaceId),
  chatWindowState: request().returns<CompanionChatWindowState>(),
  minimizeChatWindow: request(),
  toggleChatMaximize: request().returns<CompanionChatWindowState>(),
  /** Brings the main window to the front, with a page if one is named. */
  openApplication: request(optional(text("route"))),
  openPreview: request(workspaceId, previewRequest),
  preview: request(workspaceId).returns<DigitalCompanionPreviewRequest>(),
  closePreview: request(),
  closeChat: request(),
});

/** Every request about the member's memory that leaves the computer, whoever makes it. */
export const companionMemoryRequests = requestGroup("productSettings", {
  companionMemoryRequest: request(
    workspaceId,
    text("expectedActorId"),
    uncheckedRecord<CompanionMemoryRequest>("request"),
  )
    .as("companion-memory")
    .returns<unknown>(),
  uploadCompanionMemoryDocument: request(
    workspaceId,
    text("expectedActorId"),
    unchecked<CompanionMemoryDocumentUpload>("file"),
  )
    .as("companion-memory-upload")
    .returns<CompanionMemoryDocument>(),
});
