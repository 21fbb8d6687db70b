import { isDateFormat } from "./formats.ts";

/** What a formula works with. An empty cell is null, and errors are values until something uses them. */
export type Scalar = number | string | boolean | null | CellError;

export class CellError extends Error {}

/** A formula that has no result here is left to the program that opens the workbook. */
export class UnsupportedFormula extends Error {}

export interface Cell {
  readonly value: Scalar;
  /** An Excel number format. */
  readonly format?: string | undefined;
}

/** Spreadsheets count days from here. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_MS = 86_400_000;

export const dayNumber = (year: number, month: number, day: number): number =>
  (Date.UTC(year, month - 1, day) - DAY_ZERO) / DAY_MS;

export function dateOf(days: number): Readonly<Record<"year" | "month" | "day", number>> {
  const date = new Date(DAY_ZERO + Math.floor(days) * DAY_MS);
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}

/** What a spreadsheet counts of a number: the rest is left over by binary fractions. Whole ones keep all digits. */
export const fifteenDigits = (value: number): number =>
  Number.isSafeInteger(value) ? value : Number(value.toPrecision(15));

/** Twice what two numbers can differ by that agree in fifteen digits. */
const CLOSE = 2e-14;

function compareNumbers(one: number, other: number): number {
  const difference = one - other;
  if (difference === 0 || Math.abs(difference) > Math.abs(one) * CLOSE) return difference;
  return fifteenDigits(one) === fifteenDigits(other) ? 0 : difference;
}

/** A difference that is only left over by binary fractions is none. */
export const plus = (one: number, other: number): number =>
  compareNumbers(one, -other) === 0 ? 0 : one + other;

/** With the errors of each step, which would add up in a long column. */
export function sum(values: readonly number[]): number {
  let [total, error, size] = [0, 0, 0];
  for (const value of values) {
    const next = total + value;
    error += Math.abs(total) >= Math.abs(value) ? total - next + value : value - next + total;
    total = next;
    size += Math.abs(value);
  }
  const result = Number.isFinite(total) ? total + error : total;
  return Math.abs(result) <= (size * Number.EPSILON) / 2 ? 0 : result;
}

/** Of a text that a spreadsheet would take for a number. */
export function numberIn(text: string): number | undefined {
  const [, year, month, day] = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})$/.exec(text.trim()) ?? [];
  if (year) return dayNumber(Number(year), Number(month), Number(day));
  const [, hours, minutes, seconds = 0] = /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?$/.exec(text.trim()) ?? [];
  if (hours) return (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400;
  return /^\s*[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?\s*$/i.test(text) ? Number(text) : undefined;
}

export function toNumber(value: Scalar): number {
  if (value instanceof CellError) throw value;
  const number = typeof value === "string" ? numberIn(value) : Number(value);
  if (number === undefined) throw new CellError("#VALUE!");
  return number;
}

export function toText(value: Scalar): string {
  if (value instanceof CellError) throw value;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  return typeof value === "number" ? String(fifteenDigits(value)) : (value ?? "");
}

export function toBoolean(value: Scalar): boolean {
  if (typeof value === "string" && /^(?:true|false)$/i.test(value)) return value.length === 4;
  return toNumber(value) !== 0;
}

const rankOf = (value: Scalar) => (typeof value === "number" ? 0 : typeof value === "string" ? 1 : 2);

/** Below, above or at 0. Numbers come before texts, whose case does not count. */
export function compare(one: Scalar, other: Scalar): number {
  if (one instanceof CellError) throw one;
  if (other instanceof CellError) throw other;
  const emptyFor = (value: Scalar) =>
    typeof value === "string" ? "" : typeof value === "boolean" ? false : 0;
  const left = one ?? emptyFor(other);
  const right = other ?? emptyFor(one);
  if (typeof left === "string" && typeof right === "string") {
    const [first, second] = [left.toLowerCase(), right.toLowerCase()];
    return first === second ? 0 : first < second ? -1 : 1;
  }
  return rankOf(left) - rankOf(right) || compareNumbers(Number(left), Number(right));
}

/** Of cells whose values a result holds or sums up. */
export function commonFormat(cells: Iterable<Cell>): string | undefined {
  let [longest, percent]: (string | undefined)[] = [];
  for (const { format } of cells) {
    if (format === undefined || format === "0" || format === longest) continue;
    if (isDateFormat(format)) return format;
    if (format.includes("%")) percent = format;
    else if (format.length > (longest?.length ?? 0)) longest = format;
  }
  return longest ?? percent;
}
