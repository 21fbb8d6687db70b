import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import {
  anyOf,
  APOSTROPHES,
  BLANKS,
  DASHES,
  QUOTES,
  usualSigns,
} from "@corvane/client-sdk/text/usualSigns.ts";

/** Where a passage nearly stands, for a model that remembered it with small mistakes. */

const MAX_COMPARED = 1 << 20;
const MAX_SHOWN = 4_000;
/** How much of two lines must be alike. */
const LIKENESS = 0.6;

interface Line {
  readonly number: number;
  readonly folded: string;
}

/** What must stay as it is in a regular expression, or else a set, the blank between two words or a single character. */
const PATTERN_PART =
  /\\.|\[(?:\\.|[^\]\\])*\]|\(\?(?:[a-z]*-[a-z]+:|<[^=!>]+>)|(?<![\s^(|]|\(\?(?::|<?[!=])|^)( )(?![ )|*+?{])|[^]/g;
const RANGE = /[^\\]-./g;

/** Letters of the languages that need no blanks between words. */
export const WIDE = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]`;
const WIDE_BESIDE = new RegExp(String.raw`^(?:${WIDE}[\p{L}\p{N}]|[\p{L}\p{N}]${WIDE})$`, "u");
/** Lists space out the names in them, and many people the figures, as in "第 3 条". */
const mayBeSpaced = (one = "", other = "") => WIDE_BESIDE.test(one + other);

/** Lists and invoices write the same company as "宏远(北京)" and "宏远（北京）". */
const BRACKETS = new Map([
  [String.raw`\(`, "[(（]"],
  ["（", "[(（]"],
  [String.raw`\)`, "[)）]"],
  ["）", "[)）]"],
]);

/** Lists have two blanks where somebody has no second name, and tabs between their columns. */
export const GAP = String.raw`[${BLANKS}\t]+`;

/** A regular expression that also finds what office programs make of typed blanks, quotation marks and dashes. */
export const withAnySigns = (pattern: string, gap = GAP): string =>
  pattern.replace(PATTERN_PART, (part, blank: string | undefined, at: number) => {
    const bracket = BRACKETS.get(part);
    if (bracket) return bracket;
    const next = pattern[at + 1];
    if (part.length === 1 && mayBeSpaced(part, next)) return `${part}[${BLANKS}]*`;
    if (part === " " && mayBeSpaced(pattern[at - 1], next)) return `[${BLANKS}]*`;
    if (blank) return gap;
    const isSet = /^\[[^^]/.test(part);
    if (part.length > 1 && !isSet) return part;
    const typed = isSet ? part.slice(1, -1) : part;
    const alike = [QUOTES, APOSTROPHES, DASHES, BLANKS].filter(
      (signs) => typed.replace(RANGE, "").search(anyOf(signs)) >= 0,
    );
    // One set: of several ways to read the same sign, a search would try all.
    return alike.length > 0 ? `[${alike.join("")}${isSet ? typed.replace(/^-/, "\\-") : ""}]` : part;
  });

/** Few keyboards have small digits, as in "m²" and "CO₂". */
const SMALL_DIGIT = /(?<=\p{L})[23²³](?![\p{L}\p{N}])/gu;

/** A regular expression for what people type plainly. */
export const typedPattern = (query: string, gap?: string): string =>
  withAnySigns(
    escapePattern(query)
      .replace(/(?<=\S) +(?=\S)/g, " ")
      .replace(SMALL_DIGIT, (digit) => ("2²".includes(digit) ? "[2²₂]" : "[3³₃]")),
    gap,
  );

/** Without what models get wrong most, full-width forms among it. */
const fold = (line: string): string => usualSigns(line.normalize("NFKC")).trim();

const linesOf = (text: string): Line[] =>
  text
    .split(/\r\n?|\n/)
    .map((line, index) => ({ number: index + 1, folded: fold(line) }))
    .filter(({ folded }) => folded !== "");

const join = (lines: readonly Line[]) => lines.map(({ folded }) => folded).join("\n");

function pairsOf(line: string): Map<string, number> {
  const pairs = new Map<string, number>();
  for (let at = 0; at + 1 < line.length; at += 1) {
    const pair = line.slice(at, at + 2);
    pairs.set(pair, (pairs.get(pair) ?? 0) + 1);
  }
  return pairs;
}

/** The line most like the passage's longest one. */
function mostLike(lines: readonly Line[], wanted: readonly Line[]): Line[] {
  const longest = wanted.reduce((one, other) => (other.folded.length > one.folded.length ? other : one));
  const pairs = pairsOf(longest.folded);
  let [best, bestLikeness] = [-1, LIKENESS];
  for (const [index, { folded }] of lines.entries()) {
    const length = folded.length + longest.folded.length - 2;
    // The shorter of the two bounds what they can have in common.
    if ((2 * Math.min(folded.length, longest.folded.length)) / length < bestLikeness) continue;
    let common = 0;
    for (const [pair, count] of pairsOf(folded)) common += Math.min(count, pairs.get(pair) ?? 0);
    if ((2 * common) / length > bestLikeness) [best, bestLikeness] = [index, (2 * common) / length];
  }
  const start = best - wanted.indexOf(longest);
  return best < 0 ? [] : lines.slice(Math.max(0, start), start + wanted.length);
}

/** Tells the model what stands there instead of the passage; empty when nothing is near. */
export function describeNearPassage(content: string, passage: string): string {
  const [lines, wanted] = [linesOf(content), linesOf(passage)];
  if (wanted.length === 0) return "";
  const [searched, folded] = [join(lines), join(wanted)];
  const position = searched.indexOf(folded);
  const isSame = position >= 0;
  const first = searched.slice(0, position).split("\n").length - 1;
  const found = isSame
    ? lines.slice(first, first + wanted.length)
    : content.length <= MAX_COMPARED
      ? mostLike(lines, wanted)
      : [];
  const [from, to] = [found.at(0)?.number, found.at(-1)?.number];
  if (from === undefined || to === undefined) return "";
  const text = content
    .split(/\r\n?|\n/)
    .slice(from - 1, to)
    .join("\n");
  const place = from === to ? `Line ${from} nearly fits` : `Lines ${from} to ${to} nearly fit`;
  const difference = isSame ? " but for blanks, quotation marks or the like" : "";
  if (text.length > MAX_SHOWN) return `${place}${difference}: read from there.`;
  return `${place}${difference}. This is how they read:\n${text}`;
}
