import { readableContent } from "@corvane/client-sdk/messages/content.ts";
import { groupChatMessageSearchText } from "@corvane/client-sdk/messages/groupMentions.ts";
import type { StoredMessage } from "./store.ts";

type SearchedMessage = Pick<
  StoredMessage,
  "senderType" | "senderId" | "senderName" | "content" | "details" | "sequence"
>;

/** What people read of a message: its sender's name and its text, with names in place of codes. */
export function searchTextOf({ senderType, senderId, senderName, ...message }: SearchedMessage): string {
  const { content, details, sequence } = message;
  const shown = readableContent(content, details.mentions ?? [], { task: "" });
  const sender = senderType === "SYSTEM" ? [] : [{ label: senderName, type: senderType, targetId: senderId }];
  const text = groupChatMessageSearchText({ senderType, senderId, content: shown, sequence }, sender);
  // Nobody sees a message's number, and a short one would be found in every room.
  return text.replace(/ \d+$/, "");
}

/** How a query has to be written to be found there. */
export const foldedQuery = (query: string): string => query.trim().toLocaleLowerCase("zh-CN");
