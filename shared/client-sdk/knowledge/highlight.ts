import { escapePattern } from "../text/patterns.ts";
import type { MarkedText } from "./records.ts";

const MAX_QUERY_LENGTH = 1000;

/** A line may end within a word, and a soft hyphen shows only there. */
const DIVISION = String.raw`(?:\u00AD\s*|[-\u2010][^\S\n]*\n\s*)?`;
const patternOf = (word: string) => Array.from(word, escapePattern).join(DIVISION);

/** The text in pieces, with every occurrence of the query's words. A longer word goes before its beginning. */
export function highlightSegments(text: string, query: string): MarkedText {
  const words = new Set(query.trim().slice(0, MAX_QUERY_LENGTH).split(/\s+/).filter(Boolean));
  if (words.size === 0) return [{ text, matched: false }];
  const longestFirst = [...words].toSorted((one, other) => other.length - one.length);
  const pattern = new RegExp(`(${longestFirst.map(patternOf).join("|")})`, "iu");
  // Every second piece is a match.
  return text
    .split(pattern)
    .map((piece, index) => ({ text: piece, matched: index % 2 === 1 }))
    .filter((piece) => piece.text !== "");
}
