import { usualSigns } from "@corvane/client-sdk/text/usualSigns.ts";

/** A text as it can be compared, and where each of its characters comes from. */
export interface FoldedText {
  readonly text: string;
  /** By the index of a character, where it begins and ends in the original. */
  readonly starts: readonly number[];
  readonly ends: readonly number[];
}

/** Most characters of most texts, which stay as they are. */
const PLAIN = /[^\s|\\[~`\u0080-\u{10FFFF}]+/uy;
export const NOTE_MARK = /\[\^[\w-]{1,40}\]/g;
/** What agents read beside the words: marks of notes, and of what is struck out. */
const MARK = /\[\^[\w-]{1,40}\](?:: )?|~~|\u00AD/y;
/** Between cells, too. */
const GAP = /[\s|\\\u200B\uFEFF]+/y;

/** With the same signs for all kinds of blanks, quotation marks and dashes, and for full-width and raised characters. */
export function foldText(original: string): FoldedText {
  const folds: string[] = [];
  const starts: number[] = [];
  const ends: number[] = [];
  let at = 0;
  const takes = (pattern: RegExp) => {
    pattern.lastIndex = at;
    return pattern.test(original) ? pattern.lastIndex : undefined;
  };
  while (at < original.length) {
    const start = at;
    const plainEnd = takes(PLAIN);
    if (plainEnd !== undefined) {
      folds.push(original.slice(start, plainEnd));
      for (; at < plainEnd; at += 1) {
        starts.push(at);
        ends.push(at + 1);
      }
      continue;
    }
    const markEnd = takes(MARK);
    if (markEnd !== undefined) {
      at = markEnd;
      continue;
    }
    const gapEnd = takes(GAP);
    const sign = String.fromCodePoint(original.codePointAt(at) ?? 0);
    at = gapEnd ?? at + sign.length;
    const folded = gapEnd === undefined ? usualSigns(sign.normalize("NFKC")) : " ";
    if (folded === " " && folds.at(-1) === " ") {
      ends[ends.length - 1] = at;
      continue;
    }
    folds.push(folded);
    for (let part = 0; part < folded.length; part += 1) {
      starts.push(start);
      ends.push(at);
    }
  }
  return { text: folds.join(""), starts, ends };
}
