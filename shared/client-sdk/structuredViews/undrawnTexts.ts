import { withoutHiddenWords } from "../text/visibleText.ts";
import { isRecord, isString, parseJson } from "../validation/values.ts";

const LITERAL = /"(?:[^"\\]|\\.)*"/g;
const WORD =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[[\p{L}\p{N}]--[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]]+/gv;
const LETTER_OF_ITS_OWN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu;
/** The names of components, columns and fields have no more. */
const MAX_NAME_WORDS = 3;

/** However a number is written. */
const wordsOf = (text: string): readonly string[] =>
  text
    .toLowerCase()
    .replace(/(?<=\d)[,.'’\s](?=\d)/g, "")
    .match(WORD) ?? [];

const isName = (text: string): boolean =>
  text.trim().split(/\s+/).length + (text.match(LETTER_OF_ITS_OWN)?.length ?? 0) / 2 <= MAX_NAME_WORDS;

const textsIn = (value: unknown): string[] => {
  if (isString(value) || typeof value === "number") return [String(value)];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isRecord(value) ? Object.values(value).flatMap(textsIn) : [];
};

/** What a view's data says beside what is drawn of it. Models read that, too. */
export function undrawnTexts(code: string, drawn: unknown): string[] {
  const said = new Set(textsIn(drawn).flatMap(wordsOf));
  const found = new Set<string>();
  for (const [literal] of code.matchAll(LITERAL)) {
    const text = parseJson(literal);
    if (!isString(text)) continue;
    const visible = withoutHiddenWords(text);
    if (visible !== text || (!isName(text) && wordsOf(text).some((word) => !said.has(word))))
      found.add(visible);
  }
  return [...found];
}
