/*
 * Turns untrusted request payloads into typed workbench inputs, or refuses them. Small field
 * readers are grouped into shared tuples and spread into `recordReader` calls, so requests that
 * name a directory read it the same way. Rules that span several fields, such as a relative path
 * matching its file name or speech references matching attachments, run in functions around or
 * inside those records. `refusePayload` has to leave the function by throwing, since its result
 * stands in for values of any type. Some readers normalize as they check, so callers must use the
 * returned value and not the payload.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import {
  isWorkbenchAttachmentRelativePath,
  MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES,
} from "@corvane/client-sdk/files/attachmentFiles.ts";
import { isBareFileName, isMediaType } from "@corvane/client-sdk/files/paths.ts";
import { isWorkbenchMeetingId } from "@corvane/client-sdk/meetings/workbenchContext.ts";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import {
  hasControlCharacter,
  isFilledText,
  isIdentifier,
  isString,
  isUuid,
} from "@corvane/client-sdk/validation/values.ts";
import { argument, flag, integer, optional, parsed, recordReader, text } from "../ipc/fields.ts";
import {
  choiceReader,
  readBytes,
  readField,
  readNonNegativeInteger,
  readRecord,
  readString,
  readStringArrayWithoutCountLimit,
  readTextRecord,
  refusePayload,
} from "../ipc/payload.ts";
import type { WorkbenchByteFile, WorkbenchNativeFile } from "./files.ts";
import type {
  WorkbenchAttachmentRequest,
  WorkbenchAttachmentSelection,
  WorkbenchAttachmentStageRequest,
  WorkbenchDirectoryRequest,
  WorkbenchGoalControl,
  WorkbenchNativeAttachmentRequest,
  WorkbenchPermissionDecision,
  WorkbenchRecoveryRequest,
  WorkbenchResourceRequest,
  WorkbenchSpeechFileReference,
} from "./inputs.ts";
import { workbenchMcpIds } from "./mcpIds.ts";
import {
  workbenchReasoningEfforts,
  type WorkbenchModelSelection,
} from "@corvane/client-sdk/workbench/models.ts";
import {
  readWorkbenchApprovalPolicy,
  readWorkbenchDirectoryBinding,
  readWorkbenchExecutionLocation,
  readWorkbenchMessageDelivery,
  readWorkbenchRunMode,
} from "./payloadFields.ts";

type Reader<Value> = (payload: unknown) => Value;

const MAX_PATH_LENGTH = 4096;
const MAX_NAME_LENGTH = 255;
const MAX_MODEL_LENGTH = 300;

/**
 * Accepts 1 to `maxLength` UTF-16 units without control characters, so a line break in a name,
 * path or model is refused.
 */
const isLine = (value: string, maxLength: number) =>
  value !== "" && value.length <= maxLength && !hasControlCharacter(value);

/** A string field that must pass a test, as it is or after `normalize`. */
const checked = <const Key extends string>(
  key: Key,
  test: (value: string) => boolean,
  normalize = (value: string) => value,
) =>
  argument(key, (payload) => {
    // Normalizing comes before the test and the normalized text is what is returned, so with
    // `trim` the name " a.txt " is tested and passed on as "a.txt".
    const value = normalize(readString(payload, key));
    return test(value) ? value : refusePayload();
  });

const trim = (value: string) => value.trim();
const isFileName = (name: string) => isLine(name, MAX_NAME_LENGTH) && isBareFileName(name);
/**
 * Not trimmed, so spaces at either end stay part of the path that is handed on.
 */
const sourcePath = checked("sourcePath", (path) => isLine(path, MAX_PATH_LENGTH));

/**
 * The relative path is judged against the file's name, which a reader of a single field can't do,
 * so this runs after the record is read. A file without a relative path passes, and the same
 * object is returned.
 */
function checkRelativePath<File extends { name: string; relativePath?: string }>(file: File): File {
  const { relativePath, name } = file;
  return relativePath === undefined || isWorkbenchAttachmentRelativePath(relativePath, name)
    ? file
    : refusePayload();
}

export function readWorkbenchAttachmentIds(payload: unknown): readonly string[] {
  const ids = readStringArrayWithoutCountLimit(payload, "attachmentIds");
  // Duplicates shrink the set: two equal ids give a size of 1 against a length of 2, and the
  // payload is refused. An empty list passes, and the order sent is kept.
  return ids.every(isUuid) && new Set(ids).size === ids.length ? ids : refusePayload();
}

/**
 * The provider is matched in upper case and the model without outer spaces. Both are returned in
 * that form, so later comparisons don't depend on how the page wrote them.
 */
export function readWorkbenchModelSelection(payload: unknown): WorkbenchModelSelection {
  const selection = readTextRecord(payload, "provider", "model");
  const provider = selection.provider.toUpperCase();
  const model = selection.model.trim();
  return isWorkspaceModelProvider(provider) && isLine(model, MAX_MODEL_LENGTH)
    ? { provider, model }
    : refusePayload();
}

export const readWorkbenchReasoningEffort = choiceReader("reasoningEffort", workbenchReasoningEfforts);

export function readWorkbenchGoalControl(payload: unknown): WorkbenchGoalControl {
  const action = readString(payload, "action");
  if (action === "pause") {
    // Called for its checks alone; the record it returns is dropped because `action` is already
    // known.
    readTextRecord(payload, "action");
    return { action };
  }
  // Any action but "pause" must bring all three texts, and an unknown action is then refused
  // below.
  const { objective: text, userText } = readTextRecord(payload, "action", "objective", "userText");
  const objective = trimText(text);
  // An objective of nothing but blanks is empty after trimming and is refused. `userText` is
  // passed on as it was read.
  return action === "edit" && objective !== "" ? { action, objective, userText } : refusePayload();
}

/**
 * The name and media type are trimmed before their tests, and both may have at most 255 units. The
 * size limit given to `readBytes` is the one for the whole request, so a single file may use all
 * of it.
 */
const readByteFile = recordReader(
  checked("name", isFileName, trim),
  checked("mediaType", (type) => type.length <= MAX_NAME_LENGTH && isMediaType(type), trim),
  argument("bytes", (payload, key) => readBytes(payload, key, true, MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES)),
  optional(sourcePath),
  optional(text("relativePath")),
);

export function readWorkbenchAttachmentFiles(input: unknown): WorkbenchByteFile[] {
  if (!Array.isArray(input) || input.length === 0) return refusePayload();
  let total = 0;
  // `Array.from` also visits the holes of a sparse array, which `map` would skip and leave unread.
  // The running total stops at the first file that exceeds the limit: of two files that each take
  // 60% of it, the first passes and the second brings the total to 120% and is refused.
  return Array.from(input, (value) => {
    const file = checkRelativePath(readByteFile(value));
    total += file.bytes.byteLength;
    return total <= MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES ? file : refusePayload();
  });
}

/**
 * Describes a file by its path and stated size instead of its bytes. Unlike in `readByteFile`, the
 * path is required and the name isn't trimmed, so a name with outer spaces is tested as it stands.
 */
const readNativeFile: Reader<WorkbenchNativeFile> = recordReader(
  sourcePath,
  checked("name", isFileName),
  argument("size", readNonNegativeInteger),
  optional(text("relativePath")),
);

/**
 * Kept apart from `workspaceId` because a recovery request names a session instead of a workspace
 * but still needs the directory and its bookmark.
 */
const grantFields = [text("directory"), text("directoryBookmark")] as const;
const directoryFields = [text("workspaceId"), ...grantFields] as const;
const redactionFields = [
  optional(text("desensitizationContextId")),
  optional(flag("desensitizationEnabled")),
] as const;
const modelFields = [
  optional(parsed("model", readWorkbenchModelSelection)),
  optional(argument("reasoningEffort", readWorkbenchReasoningEffort)),
] as const;
/**
 * Only the literal `true` gets through when the field is read; `false` is refused, so a page
 * leaves the field out for other conversations.
 */
const assistantConversation = optional(
  parsed("assistantConversation", (value): true => value === true || refusePayload()),
);

/**
 * Also reads the nested `project` of `saveSessionToProject`, so a change to the directory fields
 * reaches that request too.
 */
export const readWorkbenchModelSetupRequest: Reader<WorkbenchDirectoryRequest> = recordReader(
  ...directoryFields,
);

export const readWorkbenchResourceRequest: Reader<WorkbenchResourceRequest> = recordReader(
  ...directoryFields,
  checked("path", (path) => isFilledText(path) && isLine(path, MAX_PATH_LENGTH)),
);

export const readWorkbenchAttachmentRequest: Reader<WorkbenchAttachmentRequest> = recordReader(
  ...directoryFields,
  ...redactionFields,
);

export const readWorkbenchAttachmentSelection: Reader<WorkbenchAttachmentSelection> = recordReader(
  ...directoryFields,
  argument("attachmentIds", readWorkbenchAttachmentIds),
);

/**
 * Takes the same ids as the selection reader, plus the redaction fields.
 */
export const readWorkbenchAttachmentCheck: Reader<WorkbenchAttachmentSelection & WorkbenchAttachmentRequest> =
  recordReader(...directoryFields, argument("attachmentIds", readWorkbenchAttachmentIds), ...redactionFields);

export const readWorkbenchAttachmentStageRequest: Reader<WorkbenchAttachmentStageRequest> = recordReader(
  parsed("files", readWorkbenchAttachmentFiles),
  ...directoryFields,
  ...redactionFields,
);

export const readWorkbenchNativeAttachmentRequest: Reader<WorkbenchNativeAttachmentRequest> = recordReader(
  ...directoryFields,
  ...redactionFields,
  parsed("file", (file) => checkRelativePath(readNativeFile(file))),
);

/**
 * Accepts a redaction context but not `desensitizationEnabled`, which is why `redactionFields`
 * isn't spread here.
 */
export const readWorkbenchRecoveryRequest: Reader<WorkbenchRecoveryRequest> = recordReader(
  text("sessionId"),
  ...grantFields,
  optional(text("desensitizationContextId")),
  assistantConversation,
  ...modelFields,
);

export const readWorkbenchPermissionDecision = (payload: unknown): WorkbenchPermissionDecision =>
  readTextRecord(payload, "sessionId", "requestId", "optionId");

/** Each reference must name one of the request's attachments. */
export function parseWorkbenchSpeechFileReferences(
  payload: unknown,
  key: string,
): readonly WorkbenchSpeechFileReference[] {
  const references = readField(payload, key);
  // Without `attachmentIds` the list is empty, so just an empty list of references passes. More
  // references than attachments are refused before any is read: two references for one id fail on
  // the length alone.
  const ids = Object.hasOwn(readRecord(payload), "attachmentIds") ? readWorkbenchAttachmentIds(payload) : [];
  if (!Array.isArray(references) || references.length > ids.length) return refusePayload();
  return Array.from(references, (value) => {
    const reference = readTextRecord(value, "attachmentId", "jobId");
    return ids.includes(reference.attachmentId) && isIdentifier(reference.jobId)
      ? reference
      : refusePayload();
  });
}

/** A page's own id of its message, under which it asks whether the host has it. */
export const clientMessageId = checked("clientMessageId", isUuid);

/**
 * The type `WorkbenchRunInput` is derived from this reader, so adding, removing or loosening a
 * field here changes what callers of `readWorkbenchRequest` receive.
 */
const readRunFields = recordReader(
  ...directoryFields,
  optional(argument("directoryBinding", readWorkbenchDirectoryBinding)),
  text("prompt"),
  /** What the user has typed of the prompt. Nothing else of it permits, addresses, mentions or teaches anything. */
  text("userText"),
  optional(clientMessageId),
  /** When its author wrote it, in milliseconds since the epoch, for one that may have waited since. */
  optional(integer("writtenAt")),
  assistantConversation,
  /** The batch of channel questions that this message answers. */
  optional(checked("expectedClarificationId", isFilledText)),
  optional(checked("meetingId", isWorkbenchMeetingId)),
  /** The id wanted for a new session. */
  optional(text("sessionId")),
  optional(argument("mode", readWorkbenchRunMode)),
  optional(argument("approvalPolicy", readWorkbenchApprovalPolicy)),
  ...modelFields,
  optional(argument("attachmentIds", readWorkbenchAttachmentIds)),
  optional(argument("speechFileReferences", parseWorkbenchSpeechFileReferences)),
  optional(parsed("mcpServerIds", workbenchMcpIds)),
  optional(argument("executionLocation", readWorkbenchExecutionLocation)),
  optional(argument("delivery", readWorkbenchMessageDelivery)),
  ...redactionFields,
  /** The user agreed to send text that looks like a credential. */
  optional(flag("sensitivePromptConfirmed")),
  optional(text("resumeSessionId")),
);

/** The payload of `workbench:run`. */
export type WorkbenchRunInput = Readonly<ReturnType<typeof readRunFields>>;

export function readWorkbenchRequest(payload: unknown): WorkbenchRunInput {
  // The rule about answers looks at the raw record, before the fields are read, because it depends
  // on which keys are present.
  const run = readRecord(payload);
  // An answer to a channel's questions can only start the next local turn of that conversation.
  const canAnswer =
    isString(run["resumeSessionId"]) && run["executionLocation"] !== "cloud" && !("delivery" in run);
  // An answer with a `resumeSessionId` passes when `executionLocation` is absent, but is refused
  // when that is "cloud". A `delivery` key rules it out whatever its value, even `undefined`.
  // Payloads without `expectedClarificationId` skip this rule.
  if ("expectedClarificationId" in run && !canAnswer) refusePayload();
  return readRunFields(run);
}
