import {
  parseEntryBodyFileReferences,
  type OrchestrationEntryInputs,
} from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { isCount, isRecord, isString, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import {
  COLLABORATION_COMMANDS,
  type WorkCollaborationInput,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  COMMENT_BLOCK_KINDS,
  MAX_COMMENT_ATTACHMENTS,
  withinCommentBlockLimits,
} from "@corvane/client-sdk/workItems/comments.ts";
import type { LogVersions } from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkItemParentChange, WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import {
  parseTaskCollaborationOptions,
  parseTaskExecutionIntent,
} from "@corvane/client-sdk/workItems/taskCollaboration.ts";
import { parseWorkItemUserTexts } from "@corvane/client-sdk/workItems/userTexts.ts";
import {
  MAX_WORK_CURSOR,
  parseWorkExecutionLocation,
  parseWorkExecutionLocationOverride,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import {
  argument,
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  parsed,
  recordReader,
  spread,
  text,
  type Argument,
  type Field,
} from "../ipc/contract.ts";
import { readOptionalStringArray, readRecord, readString, refusePayload } from "../ipc/payload.ts";
import { readWorkItemMemberAssignee } from "./payloadFields.ts";

/** A key that holds no value counts as left out. */
export const omittable = <Key extends string, Input, Parsed>(field: Field<Key, Input, Parsed>) =>
  optional(orNone(field));

function readList<Item>(
  value: unknown,
  read: (item: unknown) => Item,
  min = 0,
  max = Infinity,
): readonly Item[] {
  return Array.isArray(value) && value.length >= min && value.length <= max
    ? value.map(read)
    : refusePayload();
}

const readUuid = (value: unknown) => (isUuid(value) ? value : refusePayload());

function distinct<Item>(items: readonly Item[], id: (item: Item) => string): readonly Item[] {
  return new Set(items.map((item) => id(item).toLowerCase())).size === items.length ? items : refusePayload();
}

export const readWorkItemMemberAssignees = (value: unknown) =>
  distinct(readList(value, readWorkItemMemberAssignee), ({ id }) => id);

const readParentChange = recordReader(text("id"), integer("expectedVersion"), optional(text("parentId")));

export const readParentChanges = (value: unknown): readonly WorkItemParentChange[] =>
  readList(value, readParentChange, 1, 1000);

const updateFields = spread(
  optional(text("status")),
  omittable(parsed("taskCollaboration", parseTaskCollaborationOptions)),
  optional(text("title")),
  optional(text("description")),
  optional(text("priority")),
  optional(text("projectId")),
  omittable(parsed("assignee", readWorkItemMemberAssignee)),
  omittable(parsed("assignees", readWorkItemMemberAssignees)),
  omittable(flag("clearAssignee")),
  omittable(flag("clearStartDate")),
  omittable(flag("clearDueDate")),
  omittable(text("startDate")),
  omittable(text("dueDate")),
  optional(
    argument("acceptanceCriteria", (payload, key): readonly string[] =>
      readOptionalStringArray(payload, key),
    ),
  ),
  omittable(parsed("userTexts", parseWorkItemUserTexts)),
  omittable(flag("desensitizationEnabled")),
  omittable(parsed("executionLocationPreference", parseWorkExecutionLocation)),
);

export const workItemUpdate: Argument<WorkItemUpdateInput> = {
  ...updateFields,
  take(payload) {
    const input = updateFields.take(payload);
    return input.assignees && (input.assignee ?? input.clearAssignee) !== undefined ? refusePayload() : input;
  },
};

export function readLogVersions(value: unknown): LogVersions {
  const versions = readRecord(value);
  if (Object.entries(versions).every(([id, version]) => isUuid(id) && isCount(version)))
    return versions as LogVersions;
  throw new Error("DESKTOP_WORK_EXECUTION_LOG_CURSOR_INVALID");
}

export function readDraftAnswers(value: unknown): Readonly<Record<string, unknown>> {
  if (!isRecord(value)) throw new Error("DESKTOP_WORK_HUMAN_DRAFT_INVALID");
  return value;
}

export const collaborationCursor = <const Key extends string>(key: Key) =>
  byDefault(
    "",
    argument(key, (payload, name) => {
      const cursor = readString(payload, name);
      if (cursor.length > MAX_WORK_CURSOR) throw new Error("WORK_CURSOR_INVALID");
      return cursor;
    }),
  );

const readEntryInput = recordReader(
  parsed("snapshotId", readUuid),
  parsed("input", (value) => (isString(value) && value.length <= 32_000 ? value : refusePayload())),
  parsed("fields", (value) =>
    Object.values(readRecord(value)).every(isString) ? (value as Record<string, string>) : refusePayload(),
  ),
  omittable(parsed("bodyFileReferences", parseEntryBodyFileReferences)),
);

export function readGroupOrchestrationInputs(value: unknown): OrchestrationEntryInputs {
  const entries = Object.entries(readRecord(value));
  if (entries.length > 20) refusePayload();
  return Object.fromEntries(entries.map(([id, entry]) => [readUuid(id), readEntryInput(entry)]));
}

const readBlock = recordReader(oneOf("kind", COMMENT_BLOCK_KINDS), text("text"));

const readCollaborationFields = recordReader(
  oneOf("command", COLLABORATION_COMMANDS),
  optional(parsed("decisionEventId", readUuid)),
  optional(text("commentId")),
  optional(integer("expectedVersion")),
  optional(parsed("blocks", (value) => readList(value, readBlock, 1))),
  optional(text("userText")),
  optional(
    parsed("attachmentIds", (value) =>
      distinct(readList(value, readUuid, 0, MAX_COMMENT_ATTACHMENTS), (id) => id),
    ),
  ),
  optional(parsed("orchestrationInputs", readGroupOrchestrationInputs)),
  optional(parsed("executionIntent", parseTaskExecutionIntent)),
  optional(text("reactionCode")),
  optional(parsed("executionLocationOverride", parseWorkExecutionLocationOverride)),
  optional(parsed("submissionId", readUuid)),
  optional(parsed("cloudPreparationId", readUuid)),
);

export function readWorkCollaborationInput(value: unknown): WorkCollaborationInput {
  const input = readCollaborationFields(present(readRecord(value)));
  const { command, blocks } = input;
  const isNew = command === "create" || command === "reply";
  const forNewComments =
    input.orchestrationInputs ??
    input.executionLocationOverride ??
    input.submissionId ??
    input.cloudPreparationId;
  if ((command === "retryDecision") !== (input.decisionEventId !== undefined)) refusePayload();
  if (blocks ? !withinCommentBlockLimits(blocks) : isNew || command === "preview" || command === "update")
    refusePayload();
  return isNew || forNewComments === undefined ? input : refusePayload();
}
