import { literalLine } from "./literalText.ts";
import { markdownToPlainText } from "./markdownText.ts";
import type { TextKind } from "./textKind.ts";

/** A text as one line, for rows, notifications and search results. */
export function textExcerpt(text: string, kind: TextKind): string {
  if (kind === "literal") return literalLine(text);
  const { text: plain, codeBlocks } = markdownToPlainText(text);
  return plain || literalLine(codeBlocks[0]?.value ?? text);
}
