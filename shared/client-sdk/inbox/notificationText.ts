import { textExcerpt } from "../text/excerpt.ts";

/** Markdown as one line of plain text. */
export const notificationDisplayText = (markdown: string): string => textExcerpt(markdown, "markdown");
