import { markdownLines } from "./markdownText.ts";

const MAX_LENGTH = 10_000;

/** The start of an answer, for the excerpts in rows, notifications and search results. */
export const withoutMarkdown = (answer: string): string => markdownLines(answer.slice(0, MAX_LENGTH));
