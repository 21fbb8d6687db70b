import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { columnNumber, parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { format as formatNumber } from "numfmt";
import { evaluate } from "./evaluate.ts";
import { isDateFormat, withDecimals } from "./formats.ts";
import { Range } from "./range.ts";
import { CellError, dayNumber, UnsupportedFormula, type Cell } from "./values.ts";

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
  return isDateFormat(format) && value > 0
    ? formatNumber(format as string, value)
    : Number(value.toPrecision(15));
}

const EMPTY: Cell = { value: null };

/** Gives the formulas of all sheets their results, in the format of the cells that they come from. */
export function calculateFormulas(sheets: readonly SourceSheet[]): WorkbookCell[][][] {
  const byName = new Map(sheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  /** By column and row. Nothing while a cell is being calculated, and for a formula that has no result here. */
  const results = new Map(sheets.map((sheet) => [sheet, [] as (Cell | undefined)[][]]));
  const ranges = new Map<string, Range>();
  let budget = MAX_READ_CELLS;

  function spend(cells: number): void {
    budget -= cells;
    if (budget < 0) throw new UnsupportedFormula();
  }

  /** Both from 0. */
  function resultOf(sheet: SourceSheet, row: number, column: number): Cell | undefined {
    const known = ((results.get(sheet) ?? [])[column] ??= []);
    if (row in known) return known[row];
    const cell = sheet.rows[row]?.[column];
    if (cell?.formula === undefined || cell.value !== undefined)
      return (known[row] = cell ? visibleCell(cell) : EMPTY);
    known[row] = undefined;
    try {
      const read = (range: string, name?: string) => readRange(sheet, range, name);
      const { value, format } = evaluate(cell.formula, { row: row + 1, column: column + 1, read });
      const shown = typeof value === "number" ? withDecimals(format, value) : undefined;
      known[row] = { value: value ?? 0, format: shown };
    } catch {
      // The program that opens the workbook knows more.
    }
    return known[row];
  }

  function rangeIn(sheet: SourceSheet, range: string): Range {
    const [first = "", last = first] = range.replaceAll("$", "").split(":");
    const isColumns = /^[a-z]+$/i.test(first);
    const start = isColumns ? { row: 1, column: columnNumber(first) } : parseCellReference(first);
    const end = isColumns ? { row: sheet.rows.length, column: columnNumber(last) } : parseCellReference(last);
    if (!start || !end) throw new UnsupportedFormula();
    const [height, width] = [end.row - start.row + 1, end.column - start.column + 1];
    if (height < 1 || width < 1) throw new UnsupportedFormula();
    spend(height * width);
    const columns: (Cell | undefined)[][] = [];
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

  function readRange(own: SourceSheet, range: string, name: string | undefined): Range {
    const sheet = name === undefined ? own : byName.get(name.toLowerCase());
    if (!sheet) throw new UnsupportedFormula();
    const key = `${sheet.name}!${range.toUpperCase()}`;
    const known = ranges.get(key) ?? rangeIn(sheet, range);
    ranges.set(key, known);
    return known;
  }

  return sheets.map((sheet) =>
    sheet.rows.map((cells, row) =>
      cells.map((cell, column) => {
        if (cell.formula === undefined || cell.value !== undefined) return cell;
        const result = resultOf(sheet, row, column);
        return result ? { ...cell, format: result.format, value: storedValue(result) } : cell;
      }),
    ),
  );
}
