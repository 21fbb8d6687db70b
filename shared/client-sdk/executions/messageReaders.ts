/*
 * Reads execution messages that come from outside as unknown values. The outer message is checked
 * first, and one that fails becomes a placeholder as long as its place in the sequence is known.
 * The readers of single kinds then parse the JSON in `content`; they return undefined where a
 * required field is missing or wrong, and drop most optional fields that don't fit.
 */
import {
  absentOr,
  hasControlCharacter,
  isCount,
  isDateString,
  isOneOf,
  isRecord,
  isString,
  parseJson,
  present,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "../validation/values.ts";
import type { StepSetting } from "../toolCalls/stepText.ts";
import {
  EXECUTION_MESSAGE_KINDS,
  type ExecutionMessage,
  type ExecutionMessageKind,
  type FileVersion,
} from "./records.ts";

const MAX_BATCH_LENGTH = 100;

export interface ReadExecutionMessage extends ExecutionMessage {
  /** Stands in for a message that could not be read, so that the sequence has no gap. */
  readonly unreadable?: true;
}

/**
 * `fallbackSeq` is used only when the message has no usable `seq` of its own. With neither it
 * throws, because a placeholder without a position could not keep the sequence whole.
 */
export function readExecutionMessageOrPlaceholder(raw: unknown, fallbackSeq?: number): ReadExecutionMessage {
  const { seq, kind, tool, content, occurredAt } = isRecord(raw) ? raw : {};
  const isReadable =
    isCount(seq) &&
    isOneOf(kind, EXECUTION_MESSAGE_KINDS) &&
    isString(content) &&
    isDateString(occurredAt) &&
    (tool === undefined || isString(tool));
  if (isReadable) return present({ seq, kind, tool, content, occurredAt });
  const position = isCount(seq) ? seq : fallbackSeq;
  if (!isCount(position)) throw new Error("WORK_EXECUTION_MESSAGE_RESPONSE_INVALID");
  // Nothing of the raw message is carried over but its `seq`; the time is the epoch, so that the
  // field still holds a valid date.
  return {
    seq: position,
    kind: "ERROR",
    content: "",
    occurredAt: new Date(0).toISOString(),
    unreadable: true,
  };
}

/** When it throws, the caller reads the messages after its last known `seq` instead. */
export function executionMessagesFromRealtimePayload(payload: unknown): ReadExecutionMessage[] {
  const batch = valueAt(payload, "messages");
  // A payload without `messages` is no error, but an empty batch is.
  if (batch === undefined) return [];
  if (!Array.isArray(batch) || batch.length === 0 || batch.length > MAX_BATCH_LENGTH) {
    throw new Error("WORK_EXECUTION_REALTIME_MESSAGES_INVALID");
  }
  // The arrow function matters: passed directly, the reader would get the array index from `map`
  // as its `fallbackSeq`.
  const messages = batch
    .map((raw) => readExecutionMessageOrPlaceholder(raw))
    .toSorted((one, other) => one.seq - other.seq);
  const first = messages[0]?.seq ?? 0;
  // After sorting, each `seq` must be the first plus its index. With 4, 5, 7 the third should be
  // 6, so it throws; a duplicate such as 4, 4 fails in the same way.
  if (messages.some(({ seq }, index) => seq !== first + index))
    throw new Error("WORK_EXECUTION_REALTIME_MESSAGES_GAP");
  return messages;
}

type Structured = Pick<ExecutionMessage, "kind" | "content">;

/**
 * A message of another kind, or content that isn't a record, gives an empty record. The readers
 * can then destructure freely, and their check of the id turns it into undefined.
 */
function fieldsOf(message: Structured, kind: ExecutionMessageKind): ValueRecord {
  const fields = message.kind === kind ? parseJson(message.content) : undefined;
  return isRecord(fields) ? fields : {};
}

const isId = (value: unknown): value is string => isString(value) && value !== "";
const optionalString = (value: unknown) => (isString(value) ? value : undefined);

const readSettings = (settings: unknown): StepSetting[] =>
  recordsIn(settings).flatMap(({ label, value }) =>
    isString(label) && isString(value) ? { label, value } : [],
  );

const readVersions = (files: unknown): FileVersion[] =>
  recordsIn(files).flatMap(({ name, sha256 }) =>
    isString(name) && isString(sha256) ? { name, sha256 } : [],
  );

/**
 * An approval needs its id, action and target; everything else may be absent. `settings` that were
 * sent but can't be read become an empty list, whereas `versions` without entries are left out.
 */
export function readApprovalRequestMessage(message: Structured) {
  const fields = fieldsOf(message, "APPROVAL_REQUEST");
  const { approvalId, viewerCanRespond, reviewedBy, action, target, settings, reason, expiresAt } = fields;
  const versions = readVersions(fields["files"]);
  const { readers } = fields;
  if (!isId(approvalId) || !isString(action) || !isString(target)) return undefined;
  return present({
    approvalId,
    viewerCanRespond: viewerCanRespond === false ? (false as const) : undefined,
    reviewedBy: reviewedBy === "ADMINISTRATOR" ? ("ADMINISTRATOR" as const) : undefined,
    action,
    target,
    settings: settings === undefined ? undefined : readSettings(settings),
    versions: versions.length > 0 ? versions : undefined,
    reason: optionalString(reason),
    expiresAt: optionalString(expiresAt),
    readers: isOneOf(readers, ["own", "task", "chat"]) ? readers : undefined,
  });
}

export function readApprovalResolvedMessage(message: Structured) {
  const { approvalId, status, reviewer, reason } = fieldsOf(message, "APPROVAL_RESOLVED");
  // An unknown status makes the whole message unreadable, since no outcome could be told from it.
  if (!isId(approvalId) || !isOneOf(status, ["APPROVED", "DENIED", "EXPIRED", "REVISION_REQUESTED"]))
    return undefined;
  return present({ approvalId, status, reviewer: optionalString(reviewer), reason: optionalString(reason) });
}

export function readHumanRequest(message: Structured) {
  const { requestId, prompt } = fieldsOf(message, "HUMAN_REQUEST");
  return isId(requestId) && isString(prompt) ? { requestId, prompt } : undefined;
}

/** Unchecked: most readers need only the prompt. */
export const humanQuestionsOf = (message: Structured): unknown =>
  fieldsOf(message, "HUMAN_REQUEST")["questions"];

export function readHumanResolution(message: Structured) {
  const { requestId, status, kind } = fieldsOf(message, "HUMAN_RESOLVED");
  if (!isId(requestId) || !isOneOf(status, ["RESOLVED", "EXPIRED", "CANCELLED"])) return undefined;
  return present({
    requestId,
    status,
    kind: isOneOf(kind, ["CLARIFICATION", "INTERVENTION"]) ? kind : undefined,
  });
}

const DOCUMENT_RUNTIME_STATES = ["preparing", "downloading", "verifying", "installing", "ready"] as const;

export interface DocumentRuntimeProgress {
  readonly type: "document_runtime_progress";
  readonly operationId: string;
  readonly state: (typeof DOCUMENT_RUNTIME_STATES)[number];
  readonly file?: string;
  readonly attempt?: number;
  readonly downloadedBytes?: number;
  readonly totalBytes?: number;
}

/**
 * Rejects slashes of both sorts, so a name can't be a path with folders.
 */
const isFileName = (value: unknown) => isString(value) && !/[/\\]/.test(value) && !hasControlCharacter(value);

export function readDocumentRuntimeProgress(content: string): DocumentRuntimeProgress | undefined {
  // The cheap test of the prefix spares parsing ordinary content. It needs `type` to be the first
  // key and no spaces before the value.
  const fields = content.startsWith('{"type":"document_runtime_progress"') ? parseJson(content) : undefined;
  if (!isRecord(fields)) return undefined;
  const { type, operationId, state, file, attempt, downloadedBytes, totalBytes } = fields;
  const isProgress =
    type === "document_runtime_progress" &&
    isString(operationId) &&
    isOneOf(state, DOCUMENT_RUNTIME_STATES) &&
    absentOr(isFileName)(file) &&
    [attempt, downloadedBytes, totalBytes].every(absentOr(isCount));
  // The checked fields are repeated after the spread because only they carry their narrowed types.
  return isProgress ? { ...fields, type, operationId, state } : undefined;
}
