const MAX_INLINE_MARKS = 3000;
const MAX_QUOTES = 1000;
const DEEP_NESTING = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])[ \t])){33}/;
const QUOTE = /^[ \t]*>/;
const LISTED_QUOTE = /^[ \t]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)+>/;
const FENCE = /^[ \t]*(?:```|~~~)/;
/** A blank line, a list item or a table row. */
const STARTS_INLINE_RUN = /^[ \t]*(?:$|\||(?:[-*+]|\d{1,9}[.)])[ \t])/;

/**
 * Recognises runaway nesting and floods of quotes, emphasis or link marks. The parser's time grows with their
 * square, to minutes for one answer, so such text is shown as it stands.
 */
export function isTooCostlyToParse(markdown: string): boolean {
  let marks = 0;
  let quotes = 0;
  let isInQuote = false;
  let isInFence = false;
  for (const line of markdown.split(/\r\n?|\n/)) {
    if (DEEP_NESTING.test(line)) return true;
    if (FENCE.test(line)) isInFence = !isInFence;
    if (isInFence) continue;
    const wasInQuote = isInQuote;
    isInQuote = QUOTE.test(line);
    if ((isInQuote && !wasInQuote) || LISTED_QUOTE.test(line)) quotes += 1;
    if (quotes > MAX_QUOTES) return true;
    if (STARTS_INLINE_RUN.test(line)) marks = 0;
    marks += line.match(/[*_~[\]]/g)?.length ?? 0;
    if (marks > MAX_INLINE_MARKS) return true;
  }
  return false;
}
