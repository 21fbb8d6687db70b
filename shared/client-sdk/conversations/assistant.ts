import type { ListedRoom } from "../groupChats/records.ts";
import type { Conversation, ConversationDetail, ConversationMessage, ConversationWorker } from "./records.ts";

/** What the messages drawer reads. */

export interface AssistantAgent extends ConversationWorker {
  readonly runtimeId?: string | undefined;
}

/** The newest chats of all kinds, for lists and counts. */
export interface AssistantRecentData {
  readonly conversations: readonly Conversation[];
  /** Unread answers in all conversations that aren't muted, also in those further down. */
  readonly conversationUnreadCount: number;
  /** Pinned ones first, then by their last message. */
  readonly groupRooms: readonly ListedRoom[];
}

export interface AssistantData {
  readonly currentActorId: string;
  readonly agents: readonly AssistantAgent[];
  readonly conversations: readonly Conversation[];
  /** From here on: the open conversation's. */
  readonly conversationId?: string | undefined;
  readonly messageVisibilityVersion?: number | undefined;
  readonly messages: readonly ConversationMessage[];
  readonly directPending?: boolean | undefined;
  readonly directProgress?: NonNullable<ConversationDetail["pending"]>["progress"] | undefined;
  readonly directAttemptId?: string | undefined;
  readonly directWorkItemId?: string | undefined;
}

/** An answer that was stored while its stream was being closed counts as given. */
export function hasPendingStream({ messages, pending }: Pick<ConversationDetail, "messages" | "pending">) {
  const latest = messages.at(-1);
  if (!pending) return latest?.role === "USER";
  return !(latest?.role === "ASSISTANT" && Date.parse(pending.startedAt) <= Date.parse(latest.createdAt));
}
