/** Which part of a text its user has written, and which was pasted, dropped or written by a model. */
import { trimText } from "./trimText.ts";

export interface WrittenText {
  readonly text: string;
  /** The same text with blanks in place of all that its user has not typed. */
  readonly userText: string;
}

const blank = (text: string): string => " ".repeat(text.length);

/** Nothing else fits behind its first sign, such as a sentence in a language that needs no blanks. */
const ADDRESS = /^\s*(?:https?:\/\/|(?=(?:[\w-]+\.)+[a-z]{2}))[!#-;=?-_a-~]+\s*$/i;

/** In quotes, as Windows copies it. A single name behind a stroke would be a command. */
const PATH = /^\s*("?)(?:~\/|[a-z]:\\|\/(?=[\w.-]+\/))[!#-;=?-_a-~]*\1\s*$/i;

/** All of it typed, said or chosen by its user. */
export const ownText = (text: string): WrittenText => ({ text, userText: text });

/** What a model or a page has written. */
export const othersText = (text: string): WrittenText => ({ text, userText: blank(text) });

/** What a model has made of a user's text, of which some parts are still theirs. */
export const rewrittenText = (text: string, parts: readonly string[]): WrittenText =>
  parts.reduce((written, part) => {
    const start = text.indexOf(part);
    return start < 0 ? written : replaceText(written, [start, start + part.length], ownText(part));
  }, othersText(text));

/** What counts as typed of a text that comes from elsewhere: nothing, unless it is a single address or path. */
export const pastedText = (text: string): WrittenText =>
  ADDRESS.test(text) || PATH.test(text) ? ownText(text) : othersText(text);

export const replaceText = (
  { text, userText }: WrittenText,
  [start, end]: readonly [start: number, end: number],
  by: WrittenText,
): WrittenText => ({
  text: text.slice(0, start) + by.text + text.slice(end),
  userText: userText.slice(0, start) + by.userText + userText.slice(end),
});

/** Where an edit has replaced what, if its caret stands behind the new text, as after typing. */
export function editedRange(before: string, after: string, caret: number) {
  let kept = after.length - caret;
  if (!before.endsWith(after.slice(caret)))
    for (kept = 0; kept < before.length && before.at(-1 - kept) === after.at(-1 - kept);) kept += 1;
  const end = before.length - kept;
  let start = Math.min(end, after.length - kept);
  if (!before.startsWith(after.slice(0, start))) for (start = 0; before[start] === after[start];) start += 1;
  return { range: [start, end] as const, inserted: after.slice(start, after.length - kept) };
}

/** With a line for each; an empty one adds none. */
export function joinTexts(...parts: readonly WrittenText[]): WrittenText {
  const said = parts.filter(({ text }) => text !== "").map((part) => placeUserText(part));
  const join = (key: keyof WrittenText) => said.map((part) => part[key]).join("\n");
  return { text: join("text"), userText: join("userText") };
}

/** What stays of a text once its beginning has been sent. One that was changed elsewhere stays whole. */
export const textSince = (sent: string, { text, userText }: WrittenText): WrittenText =>
  text.startsWith(sent)
    ? { text: text.slice(sent.length), userText: userText.slice(sent.length) }
    : { text, userText };

/** Blanks between words never come in such numbers. */
const GAP = / {3,}/g;

/** For whoever reads only what was typed: a long letter leaves no long gap. */
export const withoutGaps = ({ text, userText }: WrittenText): string =>
  userText === text ? trimText(text) : userText.replace(GAP, "  ").trim();

/** Finds the typed parts of a text again after `withoutGaps`, each behind the one before it. */
export function placeUserText({ text, userText }: WrittenText): WrittenText {
  if (userText.length === text.length) return { text, userText };
  let placed = "";
  for (const part of userText.split(/ {2,}|\n/)) {
    const start = part === "" ? -1 : text.indexOf(part, placed.length);
    if (start >= 0) placed += blank(text.slice(placed.length, start)) + part;
  }
  return { text, userText: placed + blank(text.slice(placed.length)) };
}
