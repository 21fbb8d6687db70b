const MAX_LENGTH = 10_000;
const LINK = /!?\[((?:\\.|[^\\[\]\n])*)\]\([^()\s]*\)/g;
/** Once the strong words have lost their marks. */
const EMPHASIS = /(?<![\w*])\*(\S(?:[^*\n]*\S)?)\*(?![\w*])/g;
const MARKS = /^ {0,3}(?:#{1,6}|[-*>]) +|^```.*|\*\*|`/gm;

/** The start of a text, for the excerpts in rows, notifications and search results. */
export const withoutMarkdown = (text: string): string =>
  text.slice(0, MAX_LENGTH).replace(LINK, "$1").replace(MARKS, "").replace(EMPHASIS, "$1");
