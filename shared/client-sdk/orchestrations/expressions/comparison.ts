import { amountIn, numberIn } from "../../text/amounts.ts";
import { isRecord, isString, isUuidShaped, parseJson } from "../../validation/values.ts";
import { resultIn } from "../saidData.ts";
import { answerText, membersIn, queriedRows, toolText, valueText } from "../typedValues.ts";

/** What steps give is mostly text, also where it is a number: a model's rating, a form's field, a table's cell. */

const WHOLE_NUMBER = /^-?\d{1,1000}$/;

const DATE = /^(\d{4})[-/.年년] ?(\d{1,2})[-/.月월] ?(\d{1,2})(?!\d)(?:[日일]|\.(?!\d))?/;

/** "30.9.2026", as much of Europe writes it, as "2026-9-30". Version "1.2.3456" is no date. */
const withYearFirst = (text: string): string =>
  text.replace(/^(0?[1-9]|[12]\d|3[01])\. ?(0?[1-9]|1[0-2])\. ?((?:19|20)\d{2})(?!\d|\.\d)/, "$3-$2-$1");

/** Sheets and people write "2026/9/30", and Koreans "2026. 9. 30." */
const withPlainDate = (text: string): string =>
  text.replace(DATE, (_date, ...parts: string[]) =>
    parts
      .slice(0, 3)
      .map((part) => part.padStart(2, "0"))
      .join("-"),
  );

const MARKED = /^(?:\*\*|["'`“„「])(.+?)(?:\*\*|["'`”“」])$/s;

/** Models put what they answer into quotation marks, or make it bold. */
const unmarked = (text: string): string => text.trim().replace(MARKED, "$1");

/** As numbers if both are some, and else as texts. */
function alike(left: unknown, right: unknown, read: (text: string) => number) {
  const texts = [unmarked(valueText(left)), unmarked(valueText(right))] as const;
  const numbers = [read(texts[0]), read(texts[1])] as const;
  // As numbers, those that differ only at their ends would be the same.
  const areLong = texts.every((text) => WHOLE_NUMBER.test(text)) && !numbers.every(Number.isSafeInteger);
  if (areLong) return [BigInt(texts[0]), BigInt(texts[1])] as const;
  if (numbers.every(Number.isFinite)) return numbers;
  const dates = [withYearFirst(texts[0]), withYearFirst(texts[1])] as const;
  const areDates = dates.every((date) => DATE.test(date));
  return areDates ? ([withPlainDate(dates[0]), withPlainDate(dates[1])] as const) : texts;
}

const withoutEnd = (text: string): string => text.trim().replace(/[.!。！]$/, "");

/** Models and people write "Complaint." where a flow was drawn with "complaint". */
const saidWords = (text: string): string => withoutEnd(unmarked(withoutEnd(text))).toLowerCase();

export const isSameText = (one: string, other: string): boolean => saidWords(one) === saidWords(other);

/** Two signs of a script without blanks count as a word. */
const WORD = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]{1,2}|[\p{L}\p{N}'’]+/gu;
const MAX_CHOICE_WORDS = 4;
/** Between a verdict and its reason, or a name and the verdict. */
const VERDICT_END = /[:;]\s+|\s[–—-]\s+|[：；。！？\n]/;

/**
 * Whether an element of a list says so. What somebody has chosen or is called counts as a whole: "Approved" isn't
 * "Approved with changes". What a model has written may say it anywhere, and so may a row: "Acme" is in "Acme Ltd".
 */
export function isSaidIn(
  element: unknown,
  sought: string,
  isIn: (text: string) => boolean,
  isField = false,
): boolean {
  const data = queriedRows(element) ?? (isString(element) ? resultIn(element) : element);
  const parts = typeof data === "object" && data !== null ? Object.values(data) : [];
  if (parts.some((part) => isSaidIn(part, sought, isIn, isRecord(data)))) return true;
  if (typeof element === "object" && element !== null) return false;
  const text = valueText(element);
  const isWhole = (part: string) => isSameText(part, sought);
  if (isWhole(text) || sought.trim() === "") return isWhole(text);
  const isWritten = isField || (text.match(WORD) ?? []).length > MAX_CHOICE_WORDS;
  return text.split(VERDICT_END).some(isWhole) || (isWritten && isIn(text));
}

export function isSameValue(left: unknown, right: unknown): boolean {
  const [one, other] = alike(left, right, numberIn);
  return isString(one) && isString(other) ? isSameText(one, other) : one === other;
}

/** Below 0, 0 or above it; not a number where a number would be compared with words. */
export function orderOf(left: unknown, right: unknown): number {
  const [one, other] = alike(left, right, amountIn);
  if (isString(one) && (typeof left === "number" || typeof right === "number")) return Number.NaN;
  return one < other ? -1 : Number(one > other);
}

/** A form's switch is a field "Yes / no", in whatever language the flow was drawn. */
const SWITCH_WORDS = new Map([
  ...["yes", "是", "はい", "예"].map((word) => [word, true] as const),
  ...["no", "否", "いいえ", "아니요"].map((word) => [word, false] as const),
]);

const answeredSwitch = (text: string): boolean | undefined => SWITCH_WORDS.get(saidWords(text));

/** As people, web forms and other programs write it. */
export const switchValue = (value: unknown): boolean | undefined => {
  const text = valueText(value).trim().toLowerCase();
  if (["true", "on", "1"].includes(text)) return true;
  return ["false", "off", "0"].includes(text) ? false : answeredSwitch(text);
};

/** What a query has found. "SELECT count(*)" gives a number, in a table of one cell, and a sum of nothing is null. */
export function foundValue(value: unknown): unknown {
  const table = queriedRows(value);
  if (table?.length === 0) return null;
  const found = table ?? value;
  const [row, ...rows] = Array.isArray(found) ? (found as unknown[]) : [];
  const [cell, ...cells] = isRecord(row) ? Object.values(row) : [];
  const isSole =
    rows.length === 0 &&
    cells.length === 0 &&
    cell !== undefined &&
    (cell === null || typeof cell !== "object");
  return isSole ? cell : found;
}

/** What a tool or a called flow has said is compared with texts; all else reads its result as data. */
export function comparedValue(given: unknown, other: unknown): unknown {
  const isAnswer = typeof other === "boolean" || (isString(other) && answeredSwitch(other) !== undefined);
  if (isAnswer && isString(given)) return answeredSwitch(given) ?? given;
  const members = membersIn(given);
  if (members) {
    const field = isUuidShaped(other) || membersIn(other) ? "actorId" : "displayName";
    const found = members.map((member) => member[field]);
    return Array.isArray(given) ? found : found[0];
  }
  const isPlain = valueText(other) !== "" && typeof (isString(other) ? parseJson(other) : other) !== "object";
  return (isPlain ? answerText(given) : toolText(given)) ?? given;
}
