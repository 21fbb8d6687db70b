import * as z from "zod/mini";
import {
  MESSAGE_EXECUTION_STATES,
  type DesktopSendReceipt,
  type MessageExecutionRecord,
} from "../../groupChats/executions.ts";
import { MAX_MESSAGE_FILES, MAX_ROOM_MESSAGE_LENGTH } from "../../groupChats/records.ts";
import {
  promptRequestSchema,
  type TaskProposal,
  type TaskSharePage,
  type TaskShareResult,
  type TaskSuggestion,
} from "../../groupChats/work.ts";
import { workMessageSendSchema, type WorkMessageSendResult } from "../../messages/workMessageSends.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import {
  count,
  integer,
  line,
  list,
  multiline,
  normalizedUuid,
  typedWords,
  uniqueBy,
} from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";
import { WORKSPACE, workspace } from "./agents.ts";
import { room, ROOM, sendSchema } from "./groupChats.ts";

const MAX_SNAPSHOT_LENGTH = 4 * 1024 * 1024;

const updateSchema = z.lazy(() =>
  z.object({
    executionKey: normalizedUuid,
    revision: integer(1),
    state: z.enum(MESSAGE_EXECUTION_STATES),
    snapshot: z.string().check(z.maxLength(MAX_SNAPSHOT_LENGTH)),
    replies: list(
      z.object({
        agentId: normalizedUuid,
        content: multiline(MAX_ROOM_MESSAGE_LENGTH),
        fileIds: list(normalizedUuid, MAX_MESSAGE_FILES).check(uniqueBy()),
      }),
      20,
    ),
  }),
);

const EXECUTIONS = `${ROOM}/desktop-executions` as const;
const EXECUTION = `${EXECUTIONS}/{sourceMessageId}` as const;

const SUGGESTIONS = `${ROOM}/task-suggestions` as const;

const shareQuerySchema = z.lazy(() =>
  z.object({
    query: multiline(200),
    locale: line(20),
    page: integer(1),
    pageSize: integer(1, 100),
    preferences: z.optional(
      z.record(normalizedUuid, z.object({ pinned: z.boolean(), pinnedOrder: z.int(), hiddenThrough: count })),
    ),
  }),
);

const shareSchema = z.lazy(() =>
  z.object({
    workspaceSlug: line(128),
    taskId: normalizedUuid,
    targetType: z.enum(["MEMBER", "GROUP"]),
    targetId: normalizedUuid,
    requestId: line(180),
    note: z.optional(multiline(MAX_ROOM_MESSAGE_LENGTH)),
  }),
);

const collaborationSchema = z.lazy(() =>
  z.object({
    clientMessageId: line(200),
    prompt: multiline(MAX_ROOM_MESSAGE_LENGTH, 1),
    userText: typedWords(MAX_ROOM_MESSAGE_LENGTH),
    coordinatorId: normalizedUuid,
    coordinatorType: z.enum(["AGENT", "DIGITAL_EMPLOYEE"]),
    maxTurns: integer(1, 50),
    timeoutSeconds: integer(30, 86_400),
    tokenBudget: integer(1000),
    allowWriteTools: z.boolean(),
    allowedSkillIds: list(normalizedUuid, 100).check(uniqueBy()),
    originAssertion: z.optional(originAssertionSchema),
  }),
);
export type CollaborationStart = z.infer<typeof collaborationSchema>;

/** A model reads the talk. */
const SUGGESTION_TIMEOUT_MS = 120_000;

export const groupChatWorkOperations = {
  /** Stores a message like `sendGroupChatMessageV1`, and has its sender's desktop run what it asks of workers. */
  registerMessageExecutionV1: operation(
    `POST ${EXECUTIONS}`,
    ...room,
    body(sendSchema),
  ).returns<DesktopSendReceipt>(),
  /** Those under way and the latest finished ones, without snapshots. */
  listMessageExecutionsV1: operation(`GET ${EXECUTIONS}`, ...room).returns<
    readonly MessageExecutionRecord[]
  >(),
  getMessageExecutionV1: operation(
    `GET ${EXECUTION}`,
    ...room,
    "sourceMessageId",
  ).returns<MessageExecutionRecord>(),
  /** Returns what is stored, also when the update came too late. "completed" posts the replies, once. */
  updateMessageExecutionV1: operation(`PUT ${EXECUTION}`, ...room, "sourceMessageId", body(updateSchema))
    .maxBody(2 * MAX_SNAPSHOT_LENGTH)
    .returns<MessageExecutionRecord>(),

  /** Has a worker lead the room's others towards a goal, through the execution queue and within these limits. */
  startGroupChatCollaborationV1: operation(`POST ${ROOM}/collaborations`, ...room, body(collaborationSchema)),
  cancelGroupChatCollaborationV1: operation(
    `POST ${ROOM}/collaborations/{collaborationId}:cancel`,
    ...room,
    "collaborationId",
  ),
  /** Written by one of the caller's workers, where the caller may write. A repeated key sends nothing more. */
  sendEmployeeMessageV1: operation(
    `POST ${WORKSPACE}/group-chats/digital-employee-messages`,
    ...workspace,
    body(workMessageSendSchema),
  )
    // A model may judge it first.
    .timeout(SUGGESTION_TIMEOUT_MS)
    .returns<WorkMessageSendResult>(),
  /** What the latest talk asks somebody to do. */
  suggestRoomTasksV1: operation(`POST ${SUGGESTIONS}`, ...room)
    .timeout(SUGGESTION_TIMEOUT_MS)
    .returns<{ readonly items: readonly TaskSuggestion[] }>(),
  /** Only for the caller. */
  ignoreTaskSuggestionV1: operation(
    `POST ${SUGGESTIONS}/{sourceMessageId}/ignore`,
    ...room,
    "sourceMessageId",
  ),
  /** For everybody. */
  markTaskCreatedV1: operation(
    `POST ${SUGGESTIONS}/{sourceMessageId}/created`,
    ...room,
    "sourceMessageId",
    body(z.lazy(() => z.object({ workItemId: normalizedUuid }))),
  ),
  proposeRoomTaskV1: operation(
    `POST ${ROOM}/task-draft`,
    ...room,
    body(z.lazy(() => z.object({ sourceMessageId: normalizedUuid }))),
  ).returns<TaskProposal>(),
  /** What the caller might write next; null when nothing suggests itself. */
  suggestWorkMessagePromptV1: operation(
    `POST ${WORKSPACE}/work-message-prompts:suggest`,
    ...workspace,
    body(promptRequestSchema),
  ).returns<{ readonly prompt: string | null }>(),
  listTaskShareRecipientsV1: operation(
    `POST ${WORKSPACE}/task-share-recipients:list`,
    ...workspace,
    body(shareQuerySchema),
  )
    .role("VIEWER")
    .returns<TaskSharePage>(),
  /** Once for each `requestId`. */
  shareWorkItemTaskV1: operation(
    `POST ${WORKSPACE}/work-items:share`,
    ...workspace,
    body(shareSchema),
  ).returns<TaskShareResult>(),
};
