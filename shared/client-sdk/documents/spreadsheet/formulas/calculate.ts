import type { WorkbookCell } from "../writer.ts";
import { columnNumber, parseCellReference } from "../references.ts";
import { format as formatNumber } from "numfmt";
import { evaluate } from "./evaluate.ts";
import { isDateFormat, withDecimals } from "./formats.ts";
import { isFixed } from "./references.ts";
import { tableCells, type SheetTable } from "./tables.ts";
import { Range } from "./range.ts";
import { CellError, dayNumber, fifteenDigits, UnsupportedFormula, type Cell } from "./values.ts";

/**
 * Calculates formulas, for previews and readers that show a workbook as it is stored. Those with anything unusual
 * are left to the program that opens it.
 */

/** In all ranges that formulas name, so that a table can't keep the computer busy for long. */
const MAX_READ_CELLS = 120_000_000;

export interface SourceSheet {
  readonly name: string;
  readonly rows: readonly (readonly WorkbookCell[])[];
}

/** What a workbook's names stand for, as formulas without "=". Those of one sheet come before those of all. */
export interface DefinedName {
  readonly name: string;
  readonly sheet?: string | undefined;
  readonly meaning: string;
}

/** What other formulas see of a cell. */
function visibleCell({ formula = "", value, format }: WorkbookCell): Cell {
  // Dates are stored with the text that they show.
  const [, year, month, day] = /^DATE\((\d+),(\d+),(\d+)\)$/.exec(formula) ?? [];
  if (year) return { value: dayNumber(Number(year), Number(month), Number(day)), format };
  return { value: value === "" || value === undefined ? null : value, format };
}

function storedValue({ value, format }: Cell): WorkbookCell["value"] {
  if (value instanceof CellError) return value.message;
  if (typeof value !== "number") return value ?? 0;
  return isDateFormat(format) && value > 0 ? formatNumber(format as string, value) : fifteenDigits(value);
}

const EMPTY: Cell = { value: null };

export interface CalculatedSheet {
  readonly name: string;
  readonly rowCount: number;
  /** Both from 0. A formula is given only where it has to be calculated. */
  cellAt(row: number, column: number): (Cell & { readonly formula?: string }) | undefined;
}

/** Formulas that need each other are calculated within each other up to here, which the stack allows. */
const MAX_DEPTH = 100;

/** What must be calculated before others can go on. */
class NeededFirst extends Error {
  readonly place: Place;
  constructor(place: Place) {
    super();
    this.place = place;
  }
}

type Place = readonly [sheet: CalculatedSheet, row: number, column: number];

export interface NamedCells {
  readonly names?: readonly DefinedName[];
  readonly tables?: readonly SheetTable[];
}

const nameKey = (name: string, sheet = "") => `${sheet}!${name}`.toLowerCase();

/** Gives the results of cells, by row and column from 0. Nothing for a formula that has none here. */
export function calculator(
  sheets: readonly CalculatedSheet[],
  { names = [], tables = [] }: NamedCells = {},
  maxReadCells = MAX_READ_CELLS,
): (sheet: CalculatedSheet, row: number, column: number) => Cell | undefined {
  const byName = new Map(sheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  const meanings = new Map(
    names
      .filter(({ meaning }) => isFixed(meaning))
      .map(({ name, sheet, meaning }) => [nameKey(name, sheet), meaning]),
  );
  /** By column and row. Null while a cell is being calculated, and for a formula that has no result here. */
  const results = new Map(sheets.map((sheet) => [sheet, [] as (Cell | null | undefined)[][]]));
  const ranges = new Map<string, Range>();
  let [budget, depth] = [maxReadCells, 0];

  function spend(cells: number): void {
    budget -= cells;
    if (budget < 0) throw new UnsupportedFormula();
  }

  function resultOf(sheet: CalculatedSheet, row: number, column: number): Cell | null {
    const known = ((results.get(sheet) ?? [])[column] ??= []);
    const earlier = known[row];
    if (earlier !== undefined) return earlier;
    const cell = sheet.cellAt(row, column);
    if (cell?.formula === undefined) return (known[row] = cell ?? EMPTY);
    if (depth >= MAX_DEPTH) throw new NeededFirst([sheet, row, column]);
    known[row] = null;
    depth += 1;
    try {
      const read = (range: string, name?: string) => readRange(sheet, range, name);
      const meaningOf = (name: string) =>
        meanings.get(nameKey(name, sheet.name)) ??
        meanings.get(nameKey(name)) ??
        tableCells(tables, name, row + 1);
      const place = { row: row + 1, column: column + 1, read, meaningOf };
      const { value, format } = evaluate(cell.formula, place);
      const shown = typeof value === "number" ? withDecimals(format, value) : undefined;
      return (known[row] = { value: value ?? 0, format: cell.format ?? shown });
    } catch (failure) {
      // Otherwise the program that opens the workbook knows more.
      if (failure instanceof NeededFirst) {
        known[row] = undefined;
        throw failure;
      }
      return null;
    } finally {
      depth -= 1;
    }
  }

  function rangeIn(sheet: CalculatedSheet, range: string): Range {
    const [first = "", last = first] = range.replaceAll("$", "").split(":");
    const isColumns = /^[a-z]+$/i.test(first);
    const start = isColumns ? { row: 1, column: columnNumber(first) } : parseCellReference(first);
    const end = isColumns ? { row: sheet.rowCount, column: columnNumber(last) } : parseCellReference(last);
    if (!start || !end) throw new UnsupportedFormula();
    const [height, width] = [end.row - start.row + 1, end.column - start.column + 1];
    if (height < 1 || width < 1) throw new UnsupportedFormula();
    spend(height * width);
    const columns: (Cell | null | undefined)[][] = [];
    for (let column = start.column - 1; column < end.column; column += 1) {
      for (let row = start.row - 1; row < end.row; row += 1)
        if (!resultOf(sheet, row, column)) throw new UnsupportedFormula();
      columns.push(results.get(sheet)?.[column] ?? []);
    }
    const [[single = []], top] = [columns, start.row - 1];
    const at = (index: number) =>
      width === 1
        ? (single[top + index] as Cell)
        : (columns[index % width]?.[top + Math.floor(index / width)] as Cell);
    return new Range(width, height * width, at, spend);
  }

  function readRange(own: CalculatedSheet, range: string, name: string | undefined): Range {
    const sheet = name === undefined ? own : byName.get(name.toLowerCase());
    if (!sheet) throw new UnsupportedFormula();
    const key = `${sheet.name}!${range.toUpperCase()}`;
    const known = ranges.get(key) ?? rangeIn(sheet, range);
    ranges.set(key, known);
    return known;
  }

  return (...wanted) => {
    const waiting: Place[] = [wanted];
    for (let place; (place = waiting.at(-1));) {
      const [sheet, row, column] = place;
      try {
        const result = resultOf(sheet, row, column);
        waiting.pop();
        if (waiting.length === 0) return result ?? undefined;
      } catch (failure) {
        if (!(failure instanceof NeededFirst)) throw failure;
        const [needed, neededRow, neededColumn] = failure.place;
        const isCircular = waiting.some(
          (each) => each[0] === needed && each[1] === neededRow && each[2] === neededColumn,
        );
        if (isCircular) ((results.get(needed) ?? [])[neededColumn] ??= [])[neededRow] = null;
        else waiting.push(failure.place);
      }
    }
    return undefined;
  };
}

/** Gives the formulas of all sheets their results, in the format of the cells that they come from. */
export function calculateFormulas(sheets: readonly SourceSheet[], named?: NamedCells): WorkbookCell[][][] {
  const lacksResult = ({ formula, value }: WorkbookCell) => formula !== undefined && value === undefined;
  const calculated = sheets.map(({ name, rows }) => ({
    name,
    rowCount: rows.length,
    cellAt(row: number, column: number) {
      const cell = rows[row]?.[column];
      if (!cell) return undefined;
      return lacksResult(cell) ? { value: null, formula: cell.formula as string } : visibleCell(cell);
    },
  }));
  const resultOf = calculator(calculated, named);
  return sheets.map(({ rows }, at) =>
    rows.map((cells, row) =>
      cells.map((cell, column) => {
        if (!lacksResult(cell)) return cell;
        const result = resultOf(calculated[at] as CalculatedSheet, row, column);
        return result ? { ...cell, format: result.format, value: storedValue(result) } : cell;
      }),
    ),
  );
}
