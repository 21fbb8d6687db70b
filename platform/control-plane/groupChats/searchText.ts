import { readableContent, readContent } from "@corvane/client-sdk/messages/content.ts";
import { groupChatMessageSearchText } from "@corvane/client-sdk/messages/groupMentions.ts";
import { withoutMarkdown } from "@corvane/client-sdk/text/markdownExcerpt.ts";
import type { StoredMessage } from "./store.ts";

type SearchedMessage = Pick<
  StoredMessage,
  "senderType" | "senderId" | "senderName" | "content" | "details" | "sequence"
>;

/** As it was written, and as people read it: a sentence may have a bold word or a link in its middle. */
function readingsOf({ content, details }: Pick<StoredMessage, "content" | "details">): readonly string[] {
  const text = readableContent(content, details.mentions ?? [], { task: "" });
  const plain = withoutMarkdown(text);
  return text.includes(plain) ? [text] : [text, plain];
}

/** What people read of a message: its sender's name and its text, with names in place of codes. */
export function searchTextOf({ senderType, senderId, senderName, ...message }: SearchedMessage): string {
  const { sequence } = message;
  const shown = readingsOf(message).join("\n");
  const sender = senderType === "SYSTEM" ? [] : [{ label: senderName, type: senderType, targetId: senderId }];
  const text = groupChatMessageSearchText({ senderType, senderId, content: shown, sequence }, sender);
  // Nobody sees a message's number, and a short one would be found in every room.
  return text.replace(/ \d+$/, "");
}

/** How far into a message lists show it from its beginning. */
const SHOWN_LENGTH = 200;

/** The part of a message in which a folded query was found, since lists show only its beginning. */
export function matchingPart(
  { content, details }: Pick<StoredMessage, "content" | "details">,
  query: string,
): string {
  const isRecord = readContent(content).kind === "record";
  const readings = readingsOf({ content, details });
  const text = readings.find((each) => foldedQuery(each).includes(query)) ?? "";
  const match = foldedQuery(text).indexOf(query);
  if (match < 0 || (!isRecord && match < SHOWN_LENGTH)) return content;
  // Each message of a record is a paragraph that begins with its sender's name.
  const paragraph = text.lastIndexOf("\n\n", match) + 1;
  return text.slice(match - paragraph < SHOWN_LENGTH ? paragraph : match - SHOWN_LENGTH / 2).trim();
}

/** How a query has to be written to be found there. */
export const foldedQuery = (query: string): string => query.trim().toLocaleLowerCase("zh-CN");
