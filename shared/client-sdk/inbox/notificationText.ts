import { markdownToPlainText } from "../text/markdownText.ts";

/** Markdown as one line of plain text. */
export function notificationDisplayText(markdown: string): string {
  const { text, codeBlocks } = markdownToPlainText(markdown);
  return text || (codeBlocks[0]?.value ?? markdown).replace(/\s+/g, " ").trim();
}
