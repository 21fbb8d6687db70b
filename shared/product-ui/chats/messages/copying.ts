import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import type { Translate } from "@corvane/localization";
import type { ChatMessage } from "../types.ts";
import { readableText } from "./content.ts";

const KEPT_ATTRIBUTES: Readonly<Record<string, readonly string[]>> = {
  A: ["href"],
  TD: ["colspan", "rowspan", "align"],
  TH: ["colspan", "rowspan", "align"],
  OL: ["start"],
};

const asParagraphs = (text: string) =>
  text
    .split(/\n{2,}/)
    .map((paragraph) => `<p>${escapeHtml(paragraph).replaceAll("\n", "<br>")}</p>`)
    .join("");

/** What is drawn of a formatted text, without the page's own buttons, classes and pictures of emoji. */
function cleanHtml(drawn: Element): string {
  const copy = drawn.cloneNode(true) as Element;
  for (const element of copy.querySelectorAll("button, svg, script, style, [aria-hidden=true]")) {
    // A link to a file of the conversation is a button: its text stays.
    if (element.matches("button[data-link]")) element.replaceWith(element.textContent);
    else element.remove();
  }
  for (const image of copy.querySelectorAll("img")) image.replaceWith(image.alt);
  for (const element of copy.querySelectorAll("*")) {
    const kept = KEPT_ATTRIBUTES[element.tagName] ?? [];
    for (const name of element.getAttributeNames()) if (!kept.includes(name)) element.removeAttribute(name);
  }
  return copy.innerHTML;
}

/** A message for other programs. `row` is where it is drawn, whose formatting is taken over. */
export function copiedMessage(
  message: ChatMessage,
  row: Element | null | undefined,
  scope: string,
  t: Translate,
) {
  const text = readableText(message.content, message.mentions, t);
  const formatted = row?.querySelector("[data-message-body] .cvn-markdown");
  const body = formatted ? cleanHtml(formatted) : asParagraphs(text);
  const attachments = message.attachments.map(({ id, fileName, mediaType, length }) => ({
    id,
    fileName,
    mediaType,
    length,
  }));
  // The host marks this element, and puts the pictures into it.
  return { content: { scope, attachments }, text, html: `<div lang="">${text === "" ? "" : body}</div>` };
}
