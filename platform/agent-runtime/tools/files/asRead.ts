/** How a text reads on the page, line by line: people look for its words without the marks among them. */

/** Numbers and signs of footnotes, and where a comment stands. */
const NOTE_MARKS = /\[\^[^\]\s]{1,40}\]|[¹²³⁰⁴-⁹](?:[,⁻]?[¹²³⁰⁴-⁹])*|(?<=\S)[*†‡]+(?!\S)/g;
/** Within a workbook's cell, as its text spells them out. */
const LINE_END = /(-?)\\n/g;

const LINK = /!?\[([^[\]\n]{0,500})\]\([^()\s]{0,2000}\)/g;
const MARKDOWN_MARKS =
  /\[\^[^\]\s]{1,40}\]|[*`]+|~~|\\(?=[!-/:-@[-`{-~])|(?<![\p{L}\p{N}_])_+(?=\S)|(?<=\S)_+(?![\p{L}\p{N}_])/gu;

const withoutGaps = (text: string) => text.replace(/ {2,}/g, " ");

/** Of a PDF or office file's text. */
export const documentAsRead = (text: string): string =>
  withoutGaps(text.replace(NOTE_MARKS, "").replace(LINE_END, (_end, hyphen: string) => hyphen || " "));

/** Of a mail, in which the addresses of links follow their words. */
export const mailAsRead = (text: string): string => text.replace(/ \[[a-z]+:[^\s\]]+\]/gi, "");

export const markdownAsRead = (text: string): string => text.replace(LINK, "$1").replace(MARKDOWN_MARKS, "");
