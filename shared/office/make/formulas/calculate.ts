import type { WorkbookCell } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { columnNumber, parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { format as formatNumber } from "numfmt";
import { evaluate, type ReadCells } from "./evaluate.ts";
import { isDateFormat, withDecimals } from "./formats.ts";
import { CellError, dayNumber, UnsupportedFormula, type Cell, type Range } from "./values.ts";

/**
 * Calculates formulas, for previews and readers that show a workbook as it is stored. Those with anything unusual
 * are left to the program that opens it.
 */

/** In all ranges that formulas name, so that a table can't keep the computer busy for long. */
const MAX_READ_CELLS = 50_000_000;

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

/** Gives the formulas of all sheets their results, in the format of the cells that they come from. */
export function calculateFormulas(sheets: readonly SourceSheet[]): WorkbookCell[][][] {
  const byName = new Map(sheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  const results = new Map<WorkbookCell, Cell | undefined>();
  const ranges = new Map<string, Range>();
  let budget = MAX_READ_CELLS;

  /** Nothing while it is being calculated, and for a formula that has no result here. */
  function resultOf(cell: WorkbookCell, sheet: SourceSheet): Cell | undefined {
    if (cell.formula === undefined || cell.value !== undefined) return visibleCell(cell);
    if (results.has(cell)) return results.get(cell);
    results.set(cell, undefined);
    try {
      const { value, format } = evaluate(cell.formula, readerFor(sheet));
      const shown = typeof value === "number" ? withDecimals(format, value) : undefined;
      results.set(cell, { value: value ?? 0, format: shown });
    } catch {
      // The program that opens the workbook knows more.
    }
    return results.get(cell);
  }

  function cellsIn(sheet: SourceSheet, range: string): Range {
    const [first = "", last = first] = range.replaceAll("$", "").split(":");
    const isColumns = /^[a-z]+$/i.test(first);
    const start = isColumns ? { row: 1, column: columnNumber(first) } : parseCellReference(first);
    const end = isColumns ? { row: sheet.rows.length, column: columnNumber(last) } : parseCellReference(last);
    if (!start || !end) throw new UnsupportedFormula();
    const [height, width] = [end.row - start.row + 1, end.column - start.column + 1];
    if (height < 1 || width < 1 || height * width > budget) throw new UnsupportedFormula();
    return Array.from({ length: height }, (_row, down) =>
      Array.from({ length: width }, (_column, across) => {
        const cell = sheet.rows[start.row - 1 + down]?.[start.column - 1 + across];
        const result = cell ? resultOf(cell, sheet) : { value: null };
        if (!result) throw new UnsupportedFormula();
        return result;
      }),
    );
  }

  function readerFor(own: SourceSheet): ReadCells {
    return (range, name) => {
      const sheet = name === undefined ? own : byName.get(name.toLowerCase());
      if (!sheet) throw new UnsupportedFormula();
      const key = `${sheet.name}!${range.toUpperCase()}`;
      const cells = ranges.get(key) ?? cellsIn(sheet, range);
      ranges.set(key, cells);
      budget -= cells.length * (cells[0]?.length ?? 0);
      if (budget < 0) throw new UnsupportedFormula();
      return cells;
    };
  }

  return sheets.map((sheet) =>
    sheet.rows.map((cells) =>
      cells.map((cell) => {
        if (cell.formula === undefined || cell.value !== undefined) return cell;
        const result = resultOf(cell, sheet);
        return result ? { ...cell, format: result.format, value: storedValue(result) } : cell;
      }),
    ),
  );
}
