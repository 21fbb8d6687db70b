import type { RoomMention } from "../groupChats/records.ts";
import { parseForwardedRecord, type ForwardedRecord } from "./forwardedRecord.ts";
import { PROTOCOL_MENTION } from "./groupMentions.ts";
import {
  parseExecutionResultMarker,
  parseGroupChatAnnouncement,
  parseOwnerNotice,
  parseSharedTaskMessage,
} from "./markers.ts";
import { MENTION_TOKEN } from "./mentionTokens.ts";

export type MessageContent =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "announcement"; readonly text: string }
  | { readonly kind: "record"; readonly record: ForwardedRecord }
  | { readonly kind: "task"; readonly taskId: string };

/** What a message's text stands for. */
export function readContent(content: string): MessageContent {
  // Ordinary text skips the parsers. Text that has the prefix but fits none of them is shown as it
  // is.
  if (!content.startsWith("cvn-")) return { kind: "text", text: content };
  const announcement = parseGroupChatAnnouncement(content);
  if (announcement) return { kind: "announcement", text: announcement.content };
  const record = parseForwardedRecord(content);
  if (record) return { kind: "record", record };
  const task = parseSharedTaskMessage(content);
  if (task) return { kind: "task", taskId: task.taskId };
  // Results and notices have no kind of their own: their summary passes as plain text. An empty
  // summary is kept, because only a missing one falls back to the content.
  const summary = parseExecutionResultMarker(content)?.summary ?? parseOwnerNotice(content)?.summary;
  return { kind: "text", text: summary ?? content };
}

/** What agents read of it. */
export function toldContent<Told>(content: string, describeTask: (taskId: string) => Told): string | Told {
  const parsed = readContent(content);
  if (parsed.kind === "task") return describeTask(parsed.taskId);
  // A record is data already, and tells who has said what.
  return parsed.kind === "record" ? content : parsed.text;
}

/** Mentions in the form that the editor and Markdown know. */
export const withMentionTokens = (
  text: string,
  mentions: readonly Pick<RoomMention, "id" | "name">[],
): string =>
  text.replace(PROTOCOL_MENTION, (mention, type: string, id: string) => {
    // Only the id from the text is put in lower case, so the ids in mentions must be in lower case
    // already.
    const name = mentions.find((each) => each.id === id.toLowerCase())?.name;
    // An unknown id leaves the mention untouched. In a name, "]" or a line break would end the
    // label early, so "A]B" becomes "A B".
    return name === undefined
      ? mention
      : `[@${name.replace(/[\]\r\n]/g, " ")}](mention://${type.toLowerCase()}/${id})`;
  });

/** The text as people read it. The labels stand for what a message shows in their language. */
export function readableContent(
  content: string,
  mentions: readonly Pick<RoomMention, "id" | "name">[],
  labels: { readonly task: string; readonly allMembers?: string },
): string {
  const parsed = readContent(content);
  // Each forwarded message is read by the same function, so a record within a record is unfolded
  // too. It gets no mentions, so protocol mentions inside stay as written.
  if (parsed.kind === "record")
    return parsed.record.messages
      .map(({ senderName, inReplyTo, content: text, attachmentNames }) =>
        [
          `${senderName}:`,
          inReplyTo && `> ${inReplyTo}`,
          readableContent(text, [], labels),
          ...attachmentNames,
        ]
          .filter(Boolean)
          .join("\n"),
      )
      .join("\n\n");
  if (parsed.kind === "task") return labels.task;
  // Tokens that were in the text from the start are replaced along with those just made.
  return withMentionTokens(parsed.text, mentions).replace(
    MENTION_TOKEN,
    (_token, name: string, type: string) => `@${(type.toLowerCase() === "all" && labels.allMembers) || name}`,
  );
}
