import * as z from "zod/mini";
import {
  COORDINATOR_TYPES,
  EXTERNAL_CHAT_DIRECTIONS,
  EXTERNAL_CHAT_PROVIDERS,
  INVOCATION_POLICIES,
  MAX_ANNOUNCEMENT_FILES,
  MAX_ANNOUNCEMENT_LENGTH,
  MAX_MESSAGE_FILES,
  MAX_ROOM_DESCRIPTION_LENGTH,
  MAX_ROOM_MESSAGE_LENGTH,
  MAX_ROOM_NICKNAME_LENGTH,
  MAX_ROOM_TITLE_LENGTH,
  PUBLISH_MODES,
  ROOM_KINDS,
  ROOM_VISIBILITIES,
  type FoundMessage,
  type GroupChatSendReceipt,
  type ListedRoom,
  type ParticipantRecord,
  type RoomDetail,
  type RoomPreference,
} from "../../groupChats/records.ts";
import type { ToldTaskCard } from "../../groupChats/work.ts";
import {
  MAX_FORWARD_TARGETS,
  MAX_SELECTED_MESSAGES,
  selectionFields,
  targetFields,
  type WorkMessageDeletionResult,
} from "../../groupChats/selections.ts";
import type { OrchestrationEntryInputs } from "../../messages/orchestrationInputs.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import {
  boundedString,
  count,
  line,
  list,
  matching,
  multiline,
  normalizedUuid,
  uniqueBy,
} from "../../validation/schemas.ts";
import { isRecord } from "../../validation/values.ts";
import { body, entityTag, operation } from "../operation.ts";
import { WORKSPACE, workspace } from "./agents.ts";

export const ROOMS = `${WORKSPACE}/group-chats` as const;
export const ROOM = `${ROOMS}/{roomId}` as const;
export const room = [...workspace, "roomId"] as const;

const roomFields = () => ({
  title: multiline(MAX_ROOM_TITLE_LENGTH, 1),
  description: multiline(MAX_ROOM_DESCRIPTION_LENGTH),
  visibility: z.enum(ROOM_VISIBILITIES),
  invocationPolicy: z.enum(INVOCATION_POLICIES),
  coordinator: z.optional(z.object({ id: normalizedUuid, type: z.enum(COORDINATOR_TYPES) })),
});

const creationSchema = z.lazy(() =>
  z.object({
    ...roomFields(),
    kind: z.enum(ROOM_KINDS),
    participants: z.optional(list(z.object(targetFields()), 100)),
  }),
);
const changeSchema = z.lazy(() => z.object(roomFields()));

export const sendSchema = z.lazy(() =>
  z.object({
    clientMessageId: line(200),
    content: multiline(MAX_ROOM_MESSAGE_LENGTH),
    userText: z.optional(boundedString(MAX_ROOM_MESSAGE_LENGTH)),
    replyTo: z.optional(normalizedUuid),
    fileIds: list(normalizedUuid, MAX_MESSAGE_FILES).check(uniqueBy()),
    orchestrationInputs: matching((value): value is OrchestrationEntryInputs => isRecord(value)),
    waitedMs: z.optional(count),
    originAssertion: z.optional(originAssertionSchema),
  }),
);

const forwardSchema = z.lazy(() =>
  z.object({
    ...selectionFields(),
    requestId: normalizedUuid,
    mode: z.enum(["SEPARATE", "MERGED"]),
    roomIds: list(normalizedUuid, MAX_FORWARD_TARGETS, 1).check(uniqueBy()),
    note: z.optional(multiline(MAX_ROOM_MESSAGE_LENGTH)),
  }),
);

const taskAudienceSchema = z.lazy(() =>
  z.object({
    taskId: normalizedUuid,
    roomIds: list(normalizedUuid, MAX_FORWARD_TARGETS),
    memberIds: list(normalizedUuid, MAX_FORWARD_TARGETS),
  }),
);

const announcementSchema = z.lazy(() =>
  z.object({
    clientMessageId: line(200),
    content: multiline(MAX_ANNOUNCEMENT_LENGTH, 1),
    publishMode: z.enum(PUBLISH_MODES),
    fileIds: list(normalizedUuid, MAX_ANNOUNCEMENT_FILES).check(uniqueBy()),
  }),
);

const preferenceSchema = z.lazy(() =>
  z.object({
    muted: z.optional(z.boolean()),
    pinned: z.optional(z.boolean()),
    nickname: z.optional(line(MAX_ROOM_NICKNAME_LENGTH, 0)),
  }),
);

const bindingSchema = z.lazy(() =>
  z.object({
    provider: z.enum(EXTERNAL_CHAT_PROVIDERS),
    installationId: line(200),
    externalChatId: line(200),
    displayName: line(200),
    direction: z.enum(EXTERNAL_CHAT_DIRECTIONS),
  }),
);

const messageIdBody = body(z.lazy(() => z.object({ messageId: normalizedUuid })));

export type RoomCreation = z.infer<typeof creationSchema>;
export type RoomChange = z.infer<typeof changeSchema>;
export type RoomSend = z.infer<typeof sendSchema>;
export type RoomForward = z.infer<typeof forwardSchema>;
export type RoomAnnouncementBody = z.infer<typeof announcementSchema>;
export type RoomPreferenceChange = z.infer<typeof preferenceSchema>;

export const groupChatOperations = {
  /** The caller's rooms. A search also finds workspace rooms that they haven't joined. */
  listGroupChatsV1: operation(`GET ${ROOMS}`, ...workspace, "query").returns<readonly ListedRoom[]>(),
  /**
   * Messages before a sequence, newest first in choice and oldest first in order; with `afterSequence`,
   * the oldest ones after it. A search text narrows them.
   */
  getGroupChatV1: operation(
    `GET ${ROOM}`,
    ...room,
    "beforeSequence",
    "limit",
    "afterSequence",
    "search",
  ).returns<RoomDetail>(),
  /** Newest first, in all rooms of the caller. With a `filter`, a text isn't needed. */
  searchGroupChatMessagesV1: operation(
    `GET ${WORKSPACE}/group-chat-messages`,
    ...workspace,
    "query",
    "roomId",
    "beforeMessageId",
    "filter",
  ).returns<readonly FoundMessage[]>(),
  /** A direct room that exists already is returned instead. */
  createGroupChatV1: operation(`POST ${ROOMS}`, ...workspace, body(creationSchema))
    .creates()
    .returns<ListedRoom>(),
  updateGroupChatV1: operation(`PUT ${ROOM}`, ...room, entityTag, body(changeSchema)).returns<ListedRoom>(),
  deleteGroupChatV1: operation(`DELETE ${ROOM}`, ...room, entityTag),

  listGroupChatParticipantsV1: operation(`GET ${ROOM}/participants`, ...room).returns<
    readonly ParticipantRecord[]
  >(),
  addGroupChatParticipantV1: operation(
    `POST ${ROOM}/participants`,
    ...room,
    body(z.lazy(() => z.object({ ...targetFields(), role: z.enum(["ADMIN", "MEMBER"]) }))),
  ).returns<ParticipantRecord>(),
  removeGroupChatParticipantV1: operation(
    `DELETE ${ROOM}/participants/{targetId}`,
    ...room,
    "targetId",
    "type",
  ),
  /** Takes the member's own id or the participation's. */
  updateGroupChatParticipantRoleV1: operation(
    `PUT ${ROOM}/participants/{targetId}/role`,
    ...room,
    "targetId",
    "type",
    body(z.lazy(() => z.object({ role: z.enum(["ADMIN", "MEMBER"]) }))),
  ).returns<ParticipantRecord>(),

  /** A repeated `clientMessageId` of the same sender returns the stored message. */
  sendGroupChatMessageV1: operation(
    `POST ${ROOM}/messages`,
    ...room,
    body(sendSchema),
  ).returns<GroupChatSendReceipt>(),
  /** To all rooms or to none, and once for each `requestId`. */
  forwardGroupChatMessagesV1: operation(`POST ${ROOMS}:forward`, ...workspace, body(forwardSchema)),
  /** Of these members and those of these rooms, whoever doesn't see the task. */
  findMembersWithoutTaskV1: operation(
    `POST ${ROOMS}:without-task`,
    ...workspace,
    body(taskAudienceSchema),
  ).returns<{ readonly memberIds: readonly string[] }>(),
  /** What everybody who reads the room sees on the task's card, for agents. */
  describeTaskCardV1: operation(`GET ${ROOM}/tasks/{taskId}`, ...room, "taskId").returns<ToldTaskCard>(),
  /** Only for the caller. */
  deleteGroupChatMessagesV1: operation(
    `POST ${ROOM}/messages:delete`,
    ...room,
    body(z.lazy(() => z.object({ messageIds: list(normalizedUuid, MAX_SELECTED_MESSAGES, 1) }))),
  ).returns<WorkMessageDeletionResult>(),
  /** For everybody. */
  recallGroupChatMessageV1: operation(`POST ${ROOM}/messages/{messageId}:recall`, ...room, "messageId"),
  markGroupChatReadV1: operation(
    `POST ${ROOM}:read`,
    ...room,
    body(z.lazy(() => z.object({ sequence: count }))),
  ).role("VIEWER"),
  pinGroupChatMessageV1: operation(`PUT ${ROOM}/pinned-message`, ...room, messageIdBody),
  unpinGroupChatMessageV1: operation(`DELETE ${ROOM}/pinned-message`, ...room),
  updateGroupChatPreferenceV1: operation(`PATCH ${ROOM}/preference`, ...room, body(preferenceSchema))
    .role("VIEWER")
    .returns<RoomPreference>(),
  publishGroupChatAnnouncementV1: operation(
    `PUT ${ROOM}/announcement`,
    ...room,
    entityTag,
    body(announcementSchema),
  ),

  createGroupChatExternalBindingV1: operation(
    `POST ${ROOM}/external-bindings`,
    ...room,
    body(bindingSchema),
  ).creates(),
  removeGroupChatExternalBindingV1: operation(
    `DELETE ${ROOM}/external-bindings/{bindingId}`,
    ...room,
    "bindingId",
  ),
};
