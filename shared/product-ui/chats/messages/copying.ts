/*
 * Builds the forms of a copied message: plain text, HTML, and the data of its attachments with
 * their scope. Mentions are first replaced by names, and both text forms start from that same
 * result.
 */
import { readContent } from "@corvane/client-sdk/messages/content.ts";
import { copiedMarkdown, copiedText } from "@corvane/client-sdk/structuredViews/markdownHtml.ts";
import { literalHtml } from "@corvane/client-sdk/text/literalHtml.ts";
import { clipboardHtml } from "@corvane/client-sdk/text/clipboardHtml.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { Translate } from "@corvane/localization";
import type { ChatMessage } from "../types.ts";
import { readableText } from "./content.ts";

/** A message for other programs, formatted as it is drawn. */
export function copiedMessage(
  message: Pick<ChatMessage, "content" | "mentions" | "attachments" | "senderType" | "textKind">,
  scope: string,
  t: Translate,
) {
  const text = readableText(message.content, message.mentions, t);
  const { kind } = readContent(message.content);
  // Only the kind "text" can be Markdown; tasks, records and announcements go the literal way,
  // whatever their text kind says.
  const isMarkdown = kind === "text" && messageTextKind(message) === "markdown";
  const body = isMarkdown ? copiedMarkdown(text) : clipboardHtml(literalHtml(text));
  // Copies just these four fields, so nothing else that an attachment holds gets into the copied
  // data.
  const attachments = message.attachments.map(({ id, fileName, mediaType, length }) => ({
    id,
    fileName,
    mediaType,
    length,
  }));
  // The host marks this element, and puts the pictures into it.
  return {
    content: { scope, attachments },
    text: isMarkdown ? copiedText(text) : text,
    html: `<div lang="">${text === "" ? "" : body}</div>`,
  };
}
