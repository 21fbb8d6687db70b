/*
 * Splits a formula into tokens, evaluates them by operator strength in a recursive descent, and
 * puts the number into a copy of the cell. While evaluating, it asks for named cells through a
 * ReadCells callback, which calculates those first, so formulas may stand in any order in the
 * table. What can't be read throws FORMULA_UNKNOWN; calculate catches it and leaves the value
 * undefined, and formulas that refer to that cell then fail likewise. Dates have two forms: the
 * cell holds the text to show, and the days map holds the number to calculate with.
 */
import { format } from "numfmt";
import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";

/**
 * Calculates what tables mostly have, for previews that show a workbook as it is stored. All other formulas
 * are left to the program that opens it.
 */

const MAX_RANGE_CELLS = 100_000;

/**
 * Sticky, so each match has to begin where the last one ended and nothing is skipped. The
 * lookahead keeps Q1!A1, a cell of another sheet, from being read as cell Q1; no other branch fits
 * there, and the formula counts as unknown.
 */
const TOKEN =
  /\s*(?:(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?)(?![\w(!])|([A-Z]+)\(|(\d+(?:\.\d+)?)|([-+*/^%(),]))\s*/iy;

const sum = (values: readonly number[]) => values.reduce((one, other) => one + other, 0);

const FUNCTIONS = new Map<string, (values: readonly number[]) => number>([
  ["AVERAGE", (values) => sum(values) / values.length],
  ["COUNT", (values) => values.length],
  ["MAX", (values) => values.reduce((one, other) => Math.max(one, other), values[0] ?? 0)],
  ["MIN", (values) => values.reduce((one, other) => Math.min(one, other), values[0] ?? 0)],
  ["PRODUCT", (values) => values.reduce((one, other) => one * other, 1)],
  ["ROUND", ([value = 0, places = 0]) => Number(value.toFixed(Math.max(0, places)))],
  ["SUM", sum],
]);

/**
 * Higher strength binds tighter. Operators of equal strength group from the left, powers too:
 * 2^3^2 is 8^2, so 64.
 */
const OPERATORS = new Map<string, readonly [strength: number, (one: number, other: number) => number]>([
  ["+", [1, (one, other) => one + other]],
  ["-", [1, (one, other) => one - other]],
  ["*", [2, (one, other) => one * other]],
  ["/", [2, (one, other) => one / other]],
  ["^", [3, (one, other) => one ** other]],
]);

interface Token {
  readonly kind: "cells" | "call" | "number" | "sign";
  readonly text: string;
}

function tokensOf(formula: string): Token[] {
  const tokens: Token[] = [];
  // The expression is shared and still stands at the end of the formula before.
  TOKEN.lastIndex = 0;
  for (let at = 0; at < formula.length; at = TOKEN.lastIndex) {
    // A failed match leaves all groups empty and ends in the throw below. Without that, lastIndex
    // would be 0 again and the loop would never end.
    const [, cells, call, number, sign = ""] = TOKEN.exec(formula) ?? [];
    if (cells) tokens.push({ kind: "cells", text: cells });
    else if (call) tokens.push({ kind: "call", text: call.toUpperCase() });
    else if (number) tokens.push({ kind: "number", text: number });
    else if (sign) tokens.push({ kind: "sign", text: sign });
    else throw new Error("FORMULA_UNKNOWN");
  }
  return tokens;
}

type ReadCells = (range: string) => (WorkbookCell & { readonly value?: string | number | undefined })[];

function evaluate(formula: string, cellsOf: ReadCells): number {
  const tokens = tokensOf(formula);
  const takes = (sign: string) => {
    const isNext = tokens[0]?.kind === "sign" && tokens[0].text === sign;
    if (isNext) tokens.shift();
    return isNext;
  };
  const expect = (sign: string) => {
    if (!takes(sign)) throw new Error("FORMULA_UNKNOWN");
  };

  function argumentValues(): number[] {
    const [first, second] = tokens;
    // A reference that is a whole argument gives all its numbers, without text and empty cells. In
    // SUM(A1*2) a sign other than a comma or parenthesis follows A1, so the argument is calculated
    // as one number.
    if (first?.kind !== "cells" || !/^[,)]$/.test(second?.text ?? "")) return [expression(1)];
    tokens.shift();
    return cellsOf(first.text).flatMap(({ value }) => (typeof value === "number" ? [value] : []));
  }

  function operand(): number {
    // A leading sign binds tighter than any operator, as in spreadsheets: -2^2 is 4.
    if (takes("-")) return -operand();
    if (takes("+")) return operand();
    let value: number;
    if (takes("(")) {
      value = expression(1);
      expect(")");
    } else {
      const { kind, text } = tokens.shift() ?? { kind: "sign", text: "" };
      const apply = FUNCTIONS.get(text);
      if (kind === "number") value = Number(text);
      else if (kind === "cells") {
        // Where one number is needed, a range of several cells or a text gives NaN, and an empty
        // cell gives 0. A final result of NaN is discarded by calculate.
        const [cell, ...others] = cellsOf(text);
        value = others.length > 0 ? Number.NaN : Number(cell?.value ?? 0);
        if (typeof cell?.value === "string" && cell.value !== "") value = Number.NaN;
      } else if (kind === "call" && apply) {
        const values = argumentValues();
        while (takes(",")) values.push(...argumentValues());
        expect(")");
        value = apply(values);
      } else throw new Error("FORMULA_UNKNOWN");
    }
    while (takes("%")) value /= 100;
    return value;
  }

  function expression(strength: number): number {
    // For 2+3*4 the plus asks for expression(2), which takes 3*4 and returns 12, so the result is
    // 14. In 10-4-3 the right side stops at the second minus, as 1 is below 2, which gives 6-3.
    let value = operand();
    for (;;) {
      const [own = 0, apply] = (tokens[0]?.kind === "sign" && OPERATORS.get(tokens[0].text)) || [];
      if (!apply || own < strength) return value;
      tokens.shift();
      value = apply(value, expression(own + 1));
    }
  }

  const result = expression(1);
  // Tokens left over, such as a second closing parenthesis, mean that the formula wasn't
  // understood as a whole.
  if (tokens.length > 0) throw new Error("FORMULA_UNKNOWN");
  return result;
}

/** Spreadsheets count days from here. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_MS = 86_400_000;

/** The day that a date's cell stands for. */
function dayOf({ formula, value }: WorkbookCell): number | undefined {
  if (typeof value !== "string") return undefined;
  const [, year, month, day] = /^DATE\((\d+),(\d+),(\d+)\)$/.exec(formula ?? "") ?? [];
  // Date.UTC counts months from 0. DATE(2024,1,1) gives day 45292.
  return year ? (Date.UTC(Number(year), Number(month) - 1, Number(day)) - DAY_ZERO) / DAY_MS : undefined;
}

/** What is days before or after a date, or the first or last of dates. */
const MAKES_DATE = /^(?:[\w$\s+-]+|(?:MAX|MIN)\([\w$:]+\))$/i;

/** An amount's result is an amount, and no format may hide its decimals. */
function resultFormat(formats: readonly string[], value: number | undefined): string | undefined {
  // Percentages and plain whole numbers don't compete, so an amount times a rate keeps the
  // amount's format. Among equally long formats the first one met wins.
  const [longest] = formats
    .filter((format) => !/%|^0$/.test(format))
    .toSorted((one, other) => other.length - one.length);
  // With #,##0 a result of 1234.5 would show as 1,235, so the format gets two decimals.
  const needsDecimals = value !== undefined && !Number.isInteger(value) && longest?.endsWith("#,##0");
  return needsDecimals ? `${longest}.00` : longest;
}

/** Gives formulas their results, in the format of the cells that they name. */
export function calculateFormulas(rows: readonly (readonly WorkbookCell[])[]): WorkbookCell[][] {
  // Keyed by the cell object itself. It saves repeated work and also stops endless recursion.
  const results = new Map<WorkbookCell, WorkbookCell>();
  /** Of the cells that show dates. */
  const days = new Map(
    rows.flat().flatMap((cell) => {
      const day = dayOf(cell);
      return day === undefined ? [] : [[cell, day] as const];
    }),
  );

  function calculate(cell: WorkbookCell): WorkbookCell {
    const { formula } = cell;
    const known = results.get(cell);
    if (known || formula === undefined || days.has(cell)) return known ?? cell;
    // Whoever comes back here while it is being calculated refers to itself.
    results.set(cell, cell);
    const formats = new Set<string>();
    const dates: WorkbookCell[] = [];
    const cellsOf: ReadCells = (range) => {
      const [start, end = start] = range.split(":").map((each) => parseCellReference(each));
      if (!start || !end) throw new Error("FORMULA_UNKNOWN");
      // B2:C4 is 3 high and 2 wide. A range written backwards comes out below 1 and is refused.
      const [height, width] = [end.row - start.row + 1, end.column - start.column + 1];
      if (height < 1 || width < 1 || height * width > MAX_RANGE_CELLS) throw new Error("FORMULA_UNKNOWN");
      // Cells beyond the table are missing from the list, so a single reference to one is read as
      // 0.
      const found = rows
        .slice(start.row - 1, end.row)
        .flatMap((cells) => cells.slice(start.column - 1, end.column).map(calculate));
      // This spreads a missing result to the formulas that use it. It also ends a circle, when the
      // cell still being calculated brought no value of its own.
      if (found.some((each) => each.formula !== undefined && each.value === undefined))
        throw new Error("FORMULA_UNKNOWN");
      const date = found.find((each) => days.has(each));
      if (date) dates.push(date);
      for (const { format } of found) if (format) formats.add(format);
      // A date's cell holds text, so its day number is put in for the calculation.
      return found.map((each) => ({ ...each, value: days.get(each) ?? each.value }));
    };
    let value: number | undefined;
    try {
      // Rounding to 15 digits turns 0.30000000000000004, from 0.1+0.2, into 0.3.
      value = Number(evaluate(formula, cellsOf).toPrecision(15));
    } catch {
      // The program that opens the workbook knows more.
    }
    const isKnown = value !== undefined && Number.isFinite(value);
    const [date, ...others] = dates;
    // With one date, A1+30 is a date again. B1-A1 with two dates is a number of days, so it gets
    // no date format.
    const dateFormat = others.length === 0 && MAKES_DATE.test(formula) ? date?.format : undefined;
    const shown = date ? dateFormat : resultFormat([...formats], value);
    const isDate = isKnown && dateFormat !== undefined && value !== undefined && value > 0;
    const result = {
      ...cell,
      format: shown,
      value: isDate ? format(dateFormat, value) : isKnown ? value : undefined,
    };
    // Keeps the day number under the new cell, so that formulas referring to it can go on
    // counting.
    if (isDate) days.set(result, value ?? 0);
    results.set(cell, result);
    return result;
  }

  return rows.map((cells) => cells.map(calculate));
}
