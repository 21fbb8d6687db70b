import { literalLine } from "../text/literalText.ts";
import { markdownToPlainText } from "../text/markdownText.ts";
import type { InboxNotification } from "./types.ts";

/** Markdown as one line of plain text. */
export function notificationDisplayText(markdown: string): string {
  const { text, codeBlocks } = markdownToPlainText(markdown);
  return text || literalLine(codeBlocks[0]?.value ?? markdown);
}

/** A notification's title or body in one line. Earlier ones may hold Markdown. */
export const notificationLine = (text: string, { textKind }: Pick<InboxNotification, "textKind">): string =>
  textKind === "literal" ? literalLine(text) : notificationDisplayText(text);
