import type {
  GroupChatSendBody,
  GroupChatSendReceipt,
  MessageProgress,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { Member, OpenRoom } from "./access.ts";
import type { Participant, Room, StoredMessage } from "./store.ts";

export type { OpenRoom, Participant, Room, StoredMessage };

export interface WorkerMessage {
  readonly type: "AGENT" | "DIGITAL_EMPLOYEE" | "SQUAD" | "ORCHESTRATION";
  readonly id: string;
  readonly content: string;
  readonly replyTo?: string | undefined;
  /** Files that `onBehalfOf` may read. */
  readonly fileIds?: readonly string[];
  readonly progress?: MessageProgress | undefined;
  /** A repeated one returns the stored message. */
  readonly key?: string | undefined;
}

/** Rooms for other domains, such as the one that has workers answer. Every method joins the caller's transaction. */
export interface GroupChatRooms {
  /** Throws 404 for a room that the member may not read. */
  requireReadable(member: Member, roomId: string): OpenRoom;
  /** Throws 403 as well for one in which they don't take part. */
  requireParticipation(member: Member, roomId: string): Required<OpenRoom>;
  participants(room: Pick<Room, "id">): Participant[];
  findMessage(roomId: string, messageId: string): StoredMessage | undefined;
  /** Stores a member's message as `sendGroupChatMessageV1` does, but consumes no assertion of its origin. */
  send(caller: WorkspaceCaller, roomId: string, body: GroupChatSendBody): GroupChatSendReceipt;
  /** A worker's message. The member in whose name it works must take part in the room. */
  postAsWorker(onBehalfOf: WorkspaceCaller, roomId: string, message: WorkerMessage): RoomMessage;
  /** Shows below a message how the work that it started is going. */
  updateProgress(room: Room, messageId: string, progress: MessageProgress): void;
  /** An event that only the room's participants receive. */
  announce(room: Room, eventType: string, payload?: Readonly<Record<string, unknown>>): void;
}

export const groupChatRooms = serviceKey<GroupChatRooms>("group chat rooms");

/**
 * Called in the transaction that stores a member's message. What they return goes into the sender's receipt;
 * throwing refuses the message.
 */
export const roomMessageObservers =
  serviceKey<
    (
      caller: WorkspaceCaller,
      room: Room,
      message: RoomMessage,
      body: GroupChatSendBody,
    ) => Pick<GroupChatSendReceipt, "agentTriggers" | "orchestrationRuns">
  >("room message observers");

export interface ForwardedMessage {
  readonly senderName: string;
  readonly content: string;
  readonly fileIds: readonly string[];
  readonly createdAt: string;
}

/** Provided by the module of the conversations with workers: the selected messages that the caller can read. */
export const forwardSources =
  serviceKey<
    (caller: WorkspaceCaller, conversationId: string, messageIds: readonly string[]) => ForwardedMessage[]
  >("forward sources");
