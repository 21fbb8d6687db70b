import type {
  GroupChatSendBody,
  GroupChatSendReceipt,
  MessageProgress,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { Room } from "./store.ts";

export interface WorkerMessage {
  readonly type: "AGENT" | "DIGITAL_EMPLOYEE" | "SQUAD" | "ORCHESTRATION";
  readonly id: string;
  /** Of any length: what has no room goes along as a file. */
  readonly content: string;
  /** What it lacks. */
  readonly omissions?: readonly Omission[] | undefined;
  readonly replyTo?: string | undefined;
  /** Files that `onBehalfOf` may read. */
  readonly fileIds?: readonly string[];
  readonly progress?: MessageProgress | undefined;
  /** A repeated one returns the stored message. */
  readonly key?: string | undefined;
}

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

/** Called in the transaction in which the caller takes a message back, or a manager does. */
export const recallObservers =
  serviceKey<(caller: WorkspaceCaller, room: Room, messageId: string) => void>("recall observers");

export interface ForwardedMessage {
  readonly senderName: string;
  /** Who had written it, unless that is the caller. */
  readonly author: string | undefined;
  readonly content: string;
  readonly textKind: TextKind;
  readonly fileIds: readonly string[];
  readonly createdAt: string;
  /** What it replies to, if that is selected too, with its sender. */
  readonly inReplyTo?: string | undefined;
}

/** Provided by the module of the conversations with workers: the selected messages that the caller can read. */
export const forwardSources =
  serviceKey<
    (caller: WorkspaceCaller, conversationId: string, messageIds: readonly string[]) => ForwardedMessage[]
  >("forward sources");
