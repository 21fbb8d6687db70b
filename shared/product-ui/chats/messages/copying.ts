import { readContent } from "@corvane/client-sdk/messages/content.ts";
import { copiedMarkdown, plainTextToHtml } from "@corvane/client-sdk/structuredViews/markdownHtml.ts";
import type { Translate } from "@corvane/localization";
import type { ChatMessage } from "../types.ts";
import { hasMarkdown, readableText } from "./content.ts";

/** A message for other programs, formatted as it is drawn. */
export function copiedMessage(
  message: Pick<ChatMessage, "content" | "mentions" | "attachments" | "senderType">,
  scope: string,
  t: Translate,
) {
  const text = readableText(message.content, message.mentions, t);
  const { kind } = readContent(message.content);
  const isAgent = message.senderType === "AGENT";
  const isFormatted = (kind === "text" || kind === "announcement") && (isAgent || hasMarkdown(text));
  const body = isFormatted ? copiedMarkdown(text, !isAgent) : plainTextToHtml(text);
  const attachments = message.attachments.map(({ id, fileName, mediaType, length }) => ({
    id,
    fileName,
    mediaType,
    length,
  }));
  // The host marks this element, and puts the pictures into it.
  return { content: { scope, attachments }, text, html: `<div lang="">${text === "" ? "" : body}</div>` };
}
