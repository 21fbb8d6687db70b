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

/** Of a text that a spreadsheet would take for a number. */
export function numberIn(text: string): number | undefined {
  const [, year, month, day] = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})$/.exec(text.trim()) ?? [];
  if (year) return dayNumber(Number(year), Number(month), Number(day));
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
  return typeof value === "number" ? String(Number(value.toPrecision(15))) : (value ?? "");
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
  return rankOf(left) - rankOf(right) || Number(left) - Number(right);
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
