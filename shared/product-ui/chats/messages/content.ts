import type { RoomMention, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { parseForwardedRecord, type ForwardedRecord } from "@corvane/client-sdk/messages/forwardedRecord.ts";
import { PROTOCOL_MENTION } from "@corvane/client-sdk/messages/groupMentions.ts";
import {
  parseExecutionResultMarker,
  parseGroupChatAnnouncement,
  parseOwnerNotice,
  parseSharedTaskMessage,
} from "@corvane/client-sdk/messages/markers.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { workMessageNotificationDisplayBody } from "@corvane/client-sdk/messages/notificationBody.ts";
import type { Translate } from "@corvane/localization";

/** A mention's name, type and id, or a web address without the punctuation that ends its sentence. */
export const PIECES = new RegExp(
  String.raw`${MENTION_TOKEN.source}|(https?:\/\/[^\s<>"，。；！？、）】」]*[^\s<>"，。；！？、）】」.,;:!?)\]'])`,
  "gi",
);
const MARKDOWN = /[*_`~#>|[]|^\s*(?:[-+]|\d+[.)])\s/m;

/** Most messages are a plain sentence. */
export const hasMarkdown = (text: string): boolean => MARKDOWN.test(text.replace(PIECES, ""));

export type MessageContent =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "announcement"; readonly text: string }
  | { readonly kind: "record"; readonly record: ForwardedRecord }
  | { readonly kind: "task"; readonly taskId: string };

/** What a message's text stands for. */
export function readContent(content: string): MessageContent {
  if (!content.startsWith("cvn-")) return { kind: "text", text: content };
  const announcement = parseGroupChatAnnouncement(content);
  if (announcement) return { kind: "announcement", text: announcement.content };
  const record = parseForwardedRecord(content);
  if (record) return { kind: "record", record };
  const task = parseSharedTaskMessage(content);
  if (task) return { kind: "task", taskId: task.taskId };
  const summary = parseExecutionResultMarker(content)?.summary ?? parseOwnerNotice(content)?.summary;
  return { kind: "text", text: summary ?? content };
}

/** Mentions in the form that the editor and Markdown know. */
export const withMentionTokens = (
  text: string,
  mentions: readonly Pick<RoomMention, "id" | "name">[],
): string =>
  text.replace(PROTOCOL_MENTION, (mention, type: string, id: string) => {
    const name = mentions.find((each) => each.id === id.toLowerCase())?.name;
    return name === undefined
      ? mention
      : `[@${name.replace(/[\]\r\n]/g, " ")}](mention://${type.toLowerCase()}/${id})`;
  });

/** One line for lists, quotations and titles. */
export function previewText(content: string, t: Translate, fileNames: readonly string[] = []): string {
  // A shortened text can end inside a mention.
  const text = content.replace(/\[@([^\]\r\n]{0,300})(?:\](?:\((?:mention:\/\/[^)]{0,300})?)?)?$/, "@$1");
  const files = fileNames.length > 0 ? `${t("groupChat.attachmentOnlyMessage")} ${fileNames.join(", ")}` : "";
  if (text === "") return files;
  return workMessageNotificationDisplayBody(
    text,
    files || t("groupChat.attachmentOnlyMessage"),
    t("groupChat.forward.recordTitle"),
    t("workMessage.taskCard.label"),
    t("assistantDrawer.ownerNotice.hiddenSummary"),
    t("groupChat.mention.allMembers"),
  );
}

const IMAGE = /\.(?:png|jpe?g|gif|webp|avif|svg|bmp|hei[cf]|tiff?|ico)$/i;
const VIDEO = /\.(?:mp4|webm|mov|mkv|avi|m4v|wmv|flv|mpe?g|3gp|ogv)$/i;

/** The files of a draft in one line: pictures and videos by their kind, others by name. */
export const draftAttachmentSummary = (fileNames: readonly string[], t: Translate): string =>
  fileNames
    .map((name) => {
      if (IMAGE.test(name)) return t("assistantDrawer.draft.image");
      return VIDEO.test(name) ? t("assistantDrawer.draft.video") : name;
    })
    .join(" ");

/** What people copy and quote: the text as they read it, with its line breaks and its Markdown. */
export function readableText(
  content: string,
  mentions: readonly Pick<RoomMention, "id" | "name">[],
  t: Translate,
): string {
  const parsed = readContent(content);
  if (parsed.kind === "record")
    return parsed.record.messages
      .map(({ senderName, content: text, attachmentNames }) =>
        [`${senderName}:`, readableText(text, [], t), ...attachmentNames].filter(Boolean).join("\n"),
      )
      .join("\n\n");
  if (parsed.kind === "task") return t("workMessage.taskCard.label");
  return withMentionTokens(parsed.text, mentions).replace(
    MENTION_TOKEN,
    (_token, name: string, type: string) =>
      type.toLowerCase() === "all" ? `@${t("groupChat.mention.allMembers")}` : `@${name}`,
  );
}

/** What a room says by itself, in the reader's language whoever has caused it. */
export function noticeText(
  { invitation, content }: Pick<RoomMessage, "invitation" | "content">,
  t: Translate,
): string {
  if (!invitation) return content;
  const { inviterName: name, invitedNames } = invitation;
  return t("groupInvitation.added", { name, names: invitedNames.join(", ") });
}
