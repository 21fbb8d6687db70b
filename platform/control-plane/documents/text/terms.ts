/** Chinese, Japanese and Korean have no usable word boundaries, so they are indexed by pairs of characters. */
const WIDE = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー`;
const RUNS = new RegExp(String.raw`([${WIDE}]+)|[[\p{L}\p{M}\p{N}]--[${WIDE}]]+`, "gv");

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
    const characters = Array.from(wide);
    const pairs = characters.slice(1).map((character, index) => `${characters[index]}${character}`);
    if (isQuery) return pairs.length > 0 ? pairs : characters;
    return [...characters, ...pairs];
  });
}

export const indexTerms = (text: string): string[] => termsOf(text, false);

export const queryTerms = (query: string): string[] => [...new Set(termsOf(query, true))];
