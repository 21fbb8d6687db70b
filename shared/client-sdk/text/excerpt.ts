import { literalLine } from "./literalText.ts";
import { withoutMarkdown } from "./markdownExcerpt.ts";
import type { TextKind } from "./textKind.ts";

/** A text as one line, for rows, notifications and search results. */
export const textExcerpt = (text: string, kind: TextKind): string =>
  literalLine(kind === "markdown" ? withoutMarkdown(text) : text);
