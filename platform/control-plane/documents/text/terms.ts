/** Chinese, Japanese and Korean have no usable word boundaries, so they are indexed by pairs of characters. */
const WIDE = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー`;
/** Their words have no blank or hyphen where a line ends within them. */
const LINE_END = String.raw`[^\S\n]*\n[^\S\n]*`;
const LETTERS = String.raw`[[\p{L}\p{M}\p{N}]--[${WIDE}]]+`;
/** Where other words are divided: at a hyphen that ends a line, or one that shows only there. */
const DIVISION = String.raw`(?:\u00AD(?:${LINE_END})?|[\-\u2010]${LINE_END})`;
const DIVISIONS = new RegExp(DIVISION, "gv");
const runsJoinedBy = (joint: string) =>
  new RegExp(String.raw`([${WIDE}]+(?:(?:${joint})[${WIDE}]+)*)|${LETTERS}(?:${DIVISION}${LETTERS})*`, "gv");
const QUERY_RUNS = runsJoinedBy(LINE_END);
/** Lists space out short names, so that all are equally long. */
const RUNS = runsJoinedBy(String.raw`${LINE_END}|(?<=(?<![${WIDE}])[${WIDE}])[^\S\n]+`);

const STOP_WORDS = new Set(
  "a an and are be can do does for how i in is it of on or the to we what when where which who with".split(
    " ",
  ),
);

/** Crude, but the same for a text and its query. */
const stem = (word: string) =>
  word.length > 3 ? word.replace(/ies$/, "y").replace(/(?<=.{3})(?:ing|ed|es|e|(?<!s)s)$/, "") : word;

function termsOf(text: string, isQuery: boolean): string[] {
  const runs = text
    .normalize("NFKC")
    .toLowerCase()
    .matchAll(isQuery ? QUERY_RUNS : RUNS);
  return [...runs].flatMap(([run, wide]) => {
    if (wide === undefined) {
      const word = run.replace(DIVISIONS, "");
      if (isQuery) return STOP_WORDS.has(word) ? [] : [stem(word)];
      // The hyphen may also be the word's own, as in "long-term".
      return word === run ? [stem(run)] : [word, ...run.split(DIVISIONS)].map(stem);
    }
    const characters = Array.from(wide.replace(/\s+/g, ""));
    const pairs = characters.slice(1).map((character, index) => `${characters[index]}${character}`);
    if (isQuery) return pairs.length > 0 ? pairs : characters;
    return [...characters, ...pairs];
  });
}

export const indexTerms = (text: string): string[] => termsOf(text, false);

export const queryTerms = (query: string): string[] => [...new Set(termsOf(query, true))];

const PARTS = new RegExp(LETTERS, "gv");
const wordKey = (word: string) => stem(word.normalize("NFKC").toLowerCase());

/** The text in pieces, with those that a search for the terms has found. */
export function markTerms(text: string, terms: readonly string[]): { text: string; matched: boolean }[] {
  const wanted = new Set(terms);
  const isWanted = (part: string) => wanted.has(part.normalize("NFKC").toLowerCase());
  const ranges: [number, number][] = [];
  const add = (start: number, end: number) => {
    const last = ranges.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else ranges.push([start, end]);
  };
  for (const { 0: run, 1: wide, index } of text.matchAll(RUNS)) {
    if (wide === undefined) {
      const hasWhole = wanted.has(wordKey(run.replace(DIVISIONS, "")));
      for (const { 0: part, index: offset } of hasWhole ? [{ 0: run, index: 0 }] : run.matchAll(PARTS))
        if (hasWhole || wanted.has(wordKey(part))) add(index + offset, index + offset + part.length);
      continue;
    }
    let before = { start: 0, character: "" };
    for (const { 0: character, index: offset } of wide.matchAll(/\S/gu)) {
      const start = index + offset;
      const end = start + character.length;
      if (isWanted(character)) add(start, end);
      if (before.character !== "" && isWanted(before.character + character)) add(before.start, end);
      before = { start, character };
    }
  }
  const pieces: { text: string; matched: boolean }[] = [];
  let end = 0;
  for (const [from, to] of ranges) {
    if (from > end) pieces.push({ text: text.slice(end, from), matched: false });
    pieces.push({ text: text.slice(from, to), matched: true });
    end = to;
  }
  if (end < text.length) pieces.push({ text: text.slice(end), matched: false });
  return pieces;
}
