import type { ReactNode } from "react";

interface Search {
  readonly locale: string;
  readonly query: string;
  readonly text: string;
}

/** Lower-casing can lengthen a character ("İ"), which would shift every later match; those stay as they are. */
function foldCase(text: string, locale: string): string {
  const lower = text.toLocaleLowerCase(locale);
  if (lower.length === text.length) return lower;
  return text.replace(/./gsu, (character) => {
    const folded = character.toLocaleLowerCase(locale);
    return folded.length === character.length ? folded : character;
  });
}

/** The text with every occurrence of the query in a `mark`. */
export function highlightSearchMatches({ locale, query, text }: Search): ReactNode {
  if (query === "") return text;
  const [haystack, needle] = [foldCase(text, locale), foldCase(query, locale)];
  const pieces: ReactNode[] = [];
  let end = 0;
  for (let start = haystack.indexOf(needle); start >= 0; start = haystack.indexOf(needle, end)) {
    if (start > end) pieces.push(text.slice(end, start));
    end = start + query.length;
    const match = text.slice(start, end);
    pieces.push(<mark key={`${start}:${match}`}>{match}</mark>);
  }
  if (pieces.length === 0) return text;
  return end < text.length ? [...pieces, text.slice(end)] : pieces;
}
