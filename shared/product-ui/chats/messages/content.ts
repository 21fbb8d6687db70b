import type { RoomMention, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { readableContent } from "@corvane/client-sdk/messages/content.ts";
import { LINK_REST } from "@corvane/client-sdk/messages/links.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { workMessageNotificationDisplayBody } from "@corvane/client-sdk/messages/notificationBody.ts";
import type { Translate } from "@corvane/localization";
import type { ChatMessage } from "../types.ts";

/** A mention's name, type and id, or a web address. */
export const PIECES = new RegExp(String.raw`${MENTION_TOKEN.source}|(https?:\/\/${LINK_REST})`, "gi");
const MARKDOWN = /[*_`~#>|[]|^\s*(?:[-+]|\d+[.)])\s/m;

/** Most messages are a plain sentence. */
export const hasMarkdown = (text: string): boolean => MARKDOWN.test(text.replace(PIECES, ""));

/** One line for lists, quotations and titles. */
export function previewText(content: string, t: Translate, fileNames: readonly string[] = []): string {
  // A shortened text can end inside a mention.
  const text = content.replace(/\[@([^\]\r\n]{0,300})(?:\](?:\((?:mention:\/\/[^)]{0,300})?)?)?$/, "@$1");
  const files =
    fileNames.length > 0
      ? `${t("groupChat.attachmentOnlyMessage")} ${fileNames.join(t("common.listSeparator"))}`
      : "";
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

/** Who says what, in one line. */
export function spokenText(message: ChatMessage, t: Translate): string {
  const { senderType, senderName, content, recalledAt, attachments } = message;
  if (senderType === "SYSTEM") return noticeText(message, t);
  if (recalledAt) return t("groupChat.message.recalled", { name: senderName });
  const names = attachments.map(({ fileName }) => fileName);
  return t("common.labelled", { label: senderName, text: previewText(content, t, names) });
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
export const readableText = (
  content: string,
  mentions: readonly Pick<RoomMention, "id" | "name">[],
  t: Translate,
): string =>
  readableContent(content, mentions, {
    task: t("workMessage.taskCard.label"),
    allMembers: t("groupChat.mention.allMembers"),
  });

/** What a room says by itself, in the reader's language whoever has caused it. */
export function noticeText(
  { invitation, content }: Pick<RoomMessage, "invitation" | "content">,
  t: Translate,
): string {
  if (!invitation) return content;
  const { inviterName: name, invitedNames } = invitation;
  return t("groupInvitation.added", { name, names: invitedNames.join(t("common.listSeparator")) });
}
