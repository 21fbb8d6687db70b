import { MASK } from "./secretMasks.ts";
import { isRandom, type Hiding } from "./secretValue.ts";

/** Private keys in texts, also indented, quoted, numbered, or joined by a program. */

export const KEY_START = "-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----";
const KEY_END = "-----END [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----";
const FIRST_LINE = new RegExp(String.raw`${KEY_START}(?:\r?\n)?`, "g");
const LAST_LINE = new RegExp(KEY_END);
/** Up to the start of another key. Quoted texts have their line ends as `\n`. */
const NEXT_LINE = /(?:\r?\n|(?:\\{1,7}r)?\\{1,7}n|\\)?(?:(?!-----BEGIN )[^\r\n\\]){0,4000}/y;
const BLANK_LINE = /^(?:\s|\\{1,7}[rn])*$/;
/** What had come of a growing text's key. */
const MASKED = new RegExp(`^${MASK}`);
const CONTENT = new RegExp(String.raw`[A-Za-z\d+/=]{40}|${KEY_START}\s*${MASK}`);

/** Most of it is a key's content. The line before it may tell that shorter texts are, too. */
function isKeyLine(line: string, follows: boolean): boolean {
  const words = line.match(/[A-Za-z\d+/=]{12,}/g) ?? [];
  const content = words.filter((word) => (follows || word.length >= 24) && isRandom(word)).join("");
  return content !== "" && content.length * 2 >= line.trim().length;
}

/** The text may end within a key's line, or with the first letters of a word. */
const isCutLine = (line: string): boolean =>
  /^[^A-Za-z\d]*[A-Za-z\d+/=]{1,23}$/.test(line) && !/--|(?:^|[^A-Za-z\d])[A-Z]?[a-z]+$/.test(line);

/** A key has a few other lines, at its start and its end. */
const MAX_OTHER_LINES = 4;

/** Where the key ends whose first line ends here. Behind a first line alone, nothing belongs to it. */
function endOfKey(text: string, start: number): number {
  let [at, end, others] = [start, start, 0];
  let follows = false;
  while (at < text.length && others <= MAX_OTHER_LINES) {
    NEXT_LINE.lastIndex = at;
    const line = NEXT_LINE.exec(text)?.[0] ?? "";
    if (line === "") break;
    const last = LAST_LINE.exec(line);
    if (last) return at + last.index + last[0].length;
    const wasMasked = at === start && MASKED.test(line);
    at += line.length;
    const isCut = follows && at === text.length && isCutLine(line);
    if (wasMasked || isCut || isKeyLine(line, follows)) [end, others, follows] = [at, 0, true];
    else if (/[A-Za-z]/.test(line)) others += 1;
    if (BLANK_LINE.test(line)) follows = false;
  }
  return end;
}

export function replacePrivateKeys(
  text: string,
  replace: (key: string, firstLine: string) => string,
): string {
  let result = "";
  let last = 0;
  for (const { 0: firstLine, index } of text.matchAll(FIRST_LINE)) {
    if (index < last) continue;
    const end = endOfKey(text, index + firstLine.length);
    result += text.slice(last, index) + replace(text.slice(index, end), firstLine);
    last = end;
  }
  return result + text.slice(last);
}

const ENDS_KEY = new RegExp(`${KEY_END}$`);
export const endsPrivateKey = (text: string): boolean => ENDS_KEY.test(text);

export const hidesPrivateKey = (key: string, hiding: Hiding): boolean =>
  hiding !== "unguessable" || CONTENT.test(key);

/** Logs lose all that may belong to a key. */
export const PRIVATE_KEY_OR_REST = new RegExp(`${KEY_START}[^]*?(?:${KEY_END}|$)`, "g");
