/** Chinese, Japanese and Korean have no usable word boundaries, so they are indexed by pairs of characters. */
const WIDE = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー`;
/** Their words have no blank or hyphen where a line ends within them. */
const LINE_END = String.raw`[^\S\n]*\n[^\S\n]*`;
const RUNS = new RegExp(
  String.raw`([${WIDE}]+(?:${LINE_END}[${WIDE}]+)*)|[[\p{L}\p{M}\p{N}]--[${WIDE}]]+`,
  "gv",
);

const STOP_WORDS = new Set(
  "a an and are be can do does for how i in is it of on or the to we what when where which who with".split(
    " ",
  ),
);

/** Crude, but the same for a text and its query. */
const stem = (word: string) =>
  word.length > 3 ? word.replace(/ies$/, "y").replace(/(?<=.{3})(?:ing|ed|es|e|(?<!s)s)$/, "") : word;

function termsOf(text: string, isQuery: boolean): string[] {
  return [...text.normalize("NFKC").toLowerCase().matchAll(RUNS)].flatMap(([run, wide]) => {
    if (wide === undefined) return isQuery && STOP_WORDS.has(run) ? [] : [stem(run)];
    const characters = Array.from(wide.replace(/\s+/g, ""));
    const pairs = characters.slice(1).map((character, index) => `${characters[index]}${character}`);
    if (isQuery) return pairs.length > 0 ? pairs : characters;
    return [...characters, ...pairs];
  });
}

export const indexTerms = (text: string): string[] => termsOf(text, false);

export const queryTerms = (query: string): string[] => [...new Set(termsOf(query, true))];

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
      if (wanted.has(stem(run.normalize("NFKC").toLowerCase()))) add(index, index + run.length);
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
