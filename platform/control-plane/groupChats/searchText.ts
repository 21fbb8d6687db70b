import { readableContent, readContent } from "@corvane/client-sdk/messages/content.ts";
import { groupChatMessageSearchText } from "@corvane/client-sdk/messages/groupMentions.ts";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { withoutMarkdown } from "@corvane/client-sdk/text/markdownExcerpt.ts";
import type { StoredMessage } from "./store.ts";

type SearchedMessage = Pick<
  StoredMessage,
  "senderType" | "senderId" | "senderName" | "content" | "details" | "sequence"
>;

/** What people read of a message: its sender's name and its text, with names in place of codes. */
export function searchTextOf({ senderType, senderId, senderName, ...message }: SearchedMessage): string {
  const { content, details, sequence } = message;
  const written = readableContent(content, details.mentions ?? [], { task: "" });
  // A sentence may have a bold word or a link in its middle.
  const read = withoutMarkdown(written);
  const shown = written.includes(read) ? written : `${written}\n${read}`;
  const sender = senderType === "SYSTEM" ? [] : [{ label: senderName, type: senderType, targetId: senderId }];
  const text = groupChatMessageSearchText({ senderType, senderId, content: shown, sequence }, sender);
  // Nobody sees a message's number, and a short one would be found in every room.
  return text.replace(/ \d+$/, "").normalize("NFC");
}

/** How far into a message lists show it from its beginning. */
const SHOWN_LENGTH = 200;

const MARKS = "[*_`~[\\]]";

/** Also where marks, such as those of a bold word, stand within what was found. To read the text without them takes long. */
function positionOf(text: string, query: string): number {
  const exact = text.indexOf(query);
  if (exact >= 0) return exact;
  const letters = Array.from(query.replaceAll(new RegExp(MARKS, "g"), ""), escapePattern);
  return text.search(new RegExp(letters.join(`${MARKS}*`)));
}

/** The part of a message in which a folded query was found, since lists show only its beginning. */
export function matchingPart(
  { content, details }: Pick<StoredMessage, "content" | "details">,
  query: string,
): string {
  const isRecord = readContent(content).kind === "record";
  const text = readableContent(content, details.mentions ?? [], { task: "" }).normalize("NFC");
  const folded = foldedQuery(text);
  const match =
    [query, ...query.split(/\s+/)].map((each) => positionOf(folded, each)).find((at) => at >= 0) ?? -1;
  if (match < 0 || (!isRecord && match < SHOWN_LENGTH)) return content;
  // Each message of a record is a paragraph that begins with its sender's name.
  const paragraph = text.lastIndexOf("\n\n", match) + 1;
  return text.slice(match - paragraph < SHOWN_LENGTH ? paragraph : match - SHOWN_LENGTH / 2).trim();
}

/** How a query has to be written to be found there. Names from a Mac have an "ü" in two parts. */
export const foldedQuery = (query: string): string =>
  query.trim().normalize("NFC").toLocaleLowerCase("zh-CN");
