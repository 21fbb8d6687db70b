/*
 * Turns rooms and worker conversations into one common shape, so that the list can sort, filter
 * and count them alike. allChats builds the entries, inOrder sorts them and isListed decides
 * whether a hidden one shows; the last is a separate step because a search skips it.
 */
import type { AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import type { Conversation } from "@corvane/client-sdk/conversations/records.ts";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import type { MessagesTab } from "../MessagesFrame.tsx";
import { unreadIn } from "../rooms/unread.ts";
import { chatKey, type ChatPlace, type ListPreference } from "./listPreferences.ts";

export interface RecentChat extends ChatPlace {
  readonly title: string;
  /**
   * Compared as text, newest first. A chat without a time counts as "" and comes last among the
   * pinned or the unpinned.
   */
  readonly time: string | undefined;
  /** Of the last message. */
  readonly sequence: number;
  readonly unreadCount: number;
  readonly muted: boolean;
  readonly pinned: boolean;
  /** One of the two. */
  readonly room?: ListedRoom;
  readonly conversation?: Conversation;
}

/**
 * Direct rooms between people get the channel GROUP as well: it tells rooms from worker
 * conversations, not the kind of room.
 */
const ofRoom = (room: ListedRoom): RecentChat => ({
  channel: "GROUP",
  id: room.id,
  title: room.title,
  time: room.latestMessage?.createdAt ?? room.updatedAt,
  sequence: room.latestSequence,
  unreadCount: room.unreadCount,
  muted: room.preference.muted,
  pinned: room.preference.pinned,
  room,
});

/**
 * The pin comes from the caller, as it is kept in the list preferences and not in the record.
 * Without messages the sequence is 0, still above the -1 that isListed assumes for a chat never
 * hidden. Hidden through 12, a chat stays away at 12 and returns at 13.
 */
const ofConversation = (conversation: Conversation, pinned: boolean): RecentChat => ({
  channel: "DIRECT",
  id: conversation.id,
  title: conversation.title,
  time: conversation.latestMessage?.createdAt ?? conversation.updatedAt,
  sequence: conversation.latestMessage?.sequence ?? 0,
  unreadCount: conversation.unreadCount,
  muted: conversation.preference.muted,
  pinned,
  conversation,
});

type Preferences = Readonly<Record<string, ListPreference>>;

export const allChats = (
  { groupRooms, conversations }: Pick<AssistantRecentData, "groupRooms" | "conversations">,
  preferences: Preferences,
): readonly RecentChat[] => [
  ...groupRooms.map(ofRoom),
  ...conversations.map((each) =>
    ofConversation(each, preferences[chatKey({ channel: "DIRECT", id: each.id })]?.pinned ?? false),
  ),
];

/** Pinned chats first, then by their last message. */
export const inOrder = (chats: readonly RecentChat[]): readonly RecentChat[] =>
  chats.toSorted(
    (one, other) =>
      Number(other.pinned) - Number(one.pinned) || (other.time ?? "").localeCompare(one.time ?? ""),
  );

/** One that was hidden comes back with its next message. */
export const isListed = (chat: RecentChat, preferences: Preferences): boolean =>
  chat.sequence > (preferences[chatKey(chat)]?.hiddenThrough ?? -1);

/** The one count behind the sidebar, the drawer and the tabs of the messages page. Muted chats don't count. */
export const unreadByTab = (recent: AssistantRecentData | undefined): Record<MessagesTab, number> => ({
  GROUP: unreadIn(recent && { rooms: recent.groupRooms }, "GROUP"),
  DIRECT: unreadIn(recent && { rooms: recent.groupRooms }, "DIRECT"),
  WORKERS: recent?.conversationUnreadCount ?? 0,
});
