import type { RoomMention, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { readableContent } from "@corvane/client-sdk/messages/content.ts";
import { workMessageNotificationDisplayBody } from "@corvane/client-sdk/messages/notificationBody.ts";
import { messageTextKind, type TextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { Translate } from "@corvane/localization";
import type { ChatMessage } from "../types.ts";

/** One line for lists, quotations and titles. */
export function previewText(
  content: string,
  kind: TextKind,
  t: Translate,
  fileNames: readonly string[] = [],
): string {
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
    kind,
  );
}

/** Who says what, in one line. */
export function spokenText(message: ChatMessage, t: Translate): string {
  const { senderType, senderName, content, recalledAt, attachments } = message;
  if (senderType === "SYSTEM") return noticeText(message, t);
  if (recalledAt) return t("groupChat.message.recalled", { name: senderName });
  const names = attachments.map(({ fileName }) => fileName);
  return t("common.labelled", {
    label: senderName,
    text: previewText(content, messageTextKind(message), t, names),
  });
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

/** What people copy and quote: the text as it was written, with names in place of codes. */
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
