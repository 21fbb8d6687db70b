import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import type { ReactNode } from "react";

interface Search {
  readonly locale: string;
  readonly query: string;
  readonly text: string;
  /** Where only the start has room: how much of the text may stand before the first match. */
  readonly lead?: number;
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

/** The text with every occurrence of the query in a `mark`, or else of its words: searches find those, too. */
export function highlightSearchMatches({ locale, query, text: given, lead = Infinity }: Search): ReactNode {
  // Names from a Mac have an "ü" in two parts.
  const [whole, needle] = [given.normalize("NFC"), foldCase(query.normalize("NFC"), locale)];
  const isWhole = foldCase(whole, locale).includes(needle);
  // A letter of its own would be marked in every other word.
  const needles = isWhole ? [needle] : needle.split(/\s+/).filter((word) => !/^[a-z]$/.test(word));
  // The longest first, so that a word isn't marked only up to a shorter one.
  const pattern = needles.filter(Boolean).toSorted((one, other) => other.length - one.length);
  if (pattern.length === 0) return whole;
  const matches = new RegExp(pattern.map(escapePattern).join("|"), "g");
  const first = foldCase(whole, locale).search(matches);
  const text = first > lead ? `…${whole.slice(first - lead)}` : whole;
  const pieces: ReactNode[] = [];
  let end = 0;
  for (const { index, 0: found } of foldCase(text, locale).matchAll(matches)) {
    if (index > end) pieces.push(text.slice(end, index));
    end = index + found.length;
    const match = text.slice(index, end);
    pieces.push(<mark key={`${index}:${match}`}>{match}</mark>);
  }
  if (pieces.length === 0) return text;
  return end < text.length ? [...pieces, text.slice(end)] : pieces;
}
