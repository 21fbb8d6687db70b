import {
  EXTERNAL_CHAT_DIRECTIONS,
  EXTERNAL_CHAT_PROVIDERS,
  PUBLISH_MODES,
  ROOM_KINDS,
  type FoundMessage,
  type GroupChatRoom,
  type GroupChatSendResult,
  type ListedRoom,
  type RoomPreference,
} from "@corvane/client-sdk/groupChats/records.ts";
import {
  parseGroupChatForwardInput,
  parseWorkMessageDeleteInput,
  type WorkMessageDeletionResult,
} from "@corvane/client-sdk/groupChats/selections.ts";
import { MESSAGE_FILTERS } from "@corvane/client-sdk/messages/filters.ts";
import type { GroupChatRoomDetail, GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  byDefault,
  flag,
  integer,
  namedRequest,
  oneOf,
  optional,
  orNull,
  parsed,
  record,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { readGroupOrchestrationInputs } from "../workItems/payloads.ts";
import { messageAttachments } from "./attachments.ts";
import {
  announcementInput,
  readClientMessageId,
  readFileIds,
  readGroupRoomInput,
  readPreferencePatch,
  readTargetIds,
  roomInput,
} from "./payloads.ts";

const workspaceId = text("workspaceId");
const roomId = text("roomId");
const messageId = text("messageId");
const seenAnnouncement = record("seen", text("content"), argument("fileIds", readFileIds));

/** A chat in which somebody has written to the user or named them, or an agent has answered them. */
export interface UnreadChat {
  readonly id: string;
  /** "DIRECT" with an agent. */
  readonly channel: "GROUP" | "DIRECT";
  readonly title: string;
  readonly content: string;
  readonly textKind: TextKind;
  readonly isMention: boolean;
  /** The same until there is something new for the user. A room goes on talking after it has named somebody. */
  readonly newsId: string;
}

/** Rooms, their messages and their people. */
export const groupChatsRequests = requestGroup("groupChats", {
  load: namedRequest(
    workspaceId,
    oneOf("locale", supportedLocales),
    orNull(roomId),
    orNull(integer("beforeSequence")),
    orNull(text("searchQuery")),
    byDefault("GROUP", oneOf("requestedKind", ROOM_KINDS)),
    byDefault(false, flag("refreshReferenceData")),
    byDefault(false, optional(flag("conversationOnly"))),
    byDefault(false, optional(flag("directoryOnly"))),
  ).returns<GroupChatWorkspaceView>(),
  /** Newest first, of one room or of all. Any text, if only one kind of messages is looked for. */
  findMessages: request(
    workspaceId,
    orNull(roomId),
    text("query"),
    oneOf("filter", MESSAGE_FILTERS),
    optional(text("beforeMessageId")),
  ).returns<readonly FoundMessage[]>(),
  /** One room as the lists show it. */
  loadListed: request(workspaceId, roomId).returns<ListedRoom>(),
  listRooms: request(workspaceId).as("list").returns<readonly GroupChatRoom[]>(),
  /** Of any of the user's workspaces. */
  listUnread: request(workspaceId).returns<readonly UnreadChat[]>(),
  getRoom: request(workspaceId, roomId, optional(integer("beforeSequence")))
    .as("get")
    .returns<GroupChatRoomDetail>(),
  createRoom: request(workspaceId, roomInput).as("create").returns<GroupChatRoom>(),
  /** `seen` is what the user was shown, here and below, so that only what they have changed is written. */
  updateRoom: request(workspaceId, roomId, roomInput, parsed("seen", readGroupRoomInput)).as("update"),
  deleteRoom: request(workspaceId, roomId).as("delete"),
  forwardMessages: request(workspaceId, parsed("input", parseGroupChatForwardInput)).as("forward"),
  /** Whoever of them, and of the rooms' members, doesn't see the task. */
  findMembersWithoutTask: request(
    workspaceId,
    text("taskId"),
    argument("roomIds", readTargetIds),
    argument("memberIds", readTargetIds),
  ).returns<readonly string[]>(),
  /** Sending again under the same `clientMessageId` sends nothing twice. */
  sendMessage: namedRequest(
    workspaceId,
    roomId,
    text("content"),
    optional(text("replyTo")),
    byDefault([], messageAttachments),
    optional(argument("clientMessageId", readClientMessageId)),
    optional(oneOf("purpose", ["SHARE"])),
    optional(parsed("orchestrationInputs", readGroupOrchestrationInputs)),
    // What its sender has typed of it, where that is known.
    optional(text("userText")),
    // How long it has waited for a connection.
    optional(integer("waitedMs")),
  )
    .as("send")
    .returns<GroupChatSendResult>(),
  markRead: request(workspaceId, roomId, integer("sequence")),
  pinMessage: request(workspaceId, roomId, messageId),
  unpinMessage: request(workspaceId, roomId),
  recallMessage: request(workspaceId, roomId, messageId),
  deleteMessages: request(
    workspaceId,
    parsed("input", parseWorkMessageDeleteInput),
  ).returns<WorkMessageDeletionResult>(),
  updatePreference: request(
    workspaceId,
    roomId,
    parsed("patch", readPreferencePatch),
  ).returns<RoomPreference>(),
  addParticipant: request(workspaceId, roomId, text("candidateId")),
  removeParticipant: request(workspaceId, roomId, text("participantId")),
  updateParticipantRole: request(
    workspaceId,
    roomId,
    text("participantId"),
    oneOf("role", ["ADMIN", "MEMBER"]),
  ),
  updateAnnouncement: request(
    workspaceId,
    roomId,
    text("content"),
    oneOf("publishMode", PUBLISH_MODES),
    seenAnnouncement,
  ),
  publishAnnouncement: request(workspaceId, roomId, announcementInput, seenAnnouncement),
  createExternalBinding: request(
    workspaceId,
    roomId,
    spread(
      oneOf("provider", EXTERNAL_CHAT_PROVIDERS),
      text("installationId"),
      text("externalChatId"),
      text("displayName"),
      oneOf("direction", EXTERNAL_CHAT_DIRECTIONS),
    ),
  ),
  removeExternalBinding: request(workspaceId, roomId, text("bindingId")),
});
