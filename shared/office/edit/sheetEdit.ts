/*
 * Brings changed lines of cells into one sheet. replaceLines aligns the old lines with the new
 * ones: pairs become changed cells, old lines without a partner are deleted or emptied, and new
 * ones become inserted rows. Rows move at once through changeRows, while texts are collected and
 * then written together by write, so their row numbers are those after the moves. `remarks` and
 * `changed` grow along the way, for the caller to read afterwards.
 */
import type { CellReader, StoredCell } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { isOfItsRow } from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import {
  cellReference,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { formulaInRow, isAsAbove, readCellText, type CellLine } from "./cellLines.ts";
import { CellWriter } from "./cellWriter.ts";
import { alignLines } from "./lines.ts";
import { changeRows } from "./moveRows.ts";
import { UnsupportedEdit } from "./passage.ts";
import { SheetRows, type SheetCell } from "./sheet.ts";
import { renameTableColumn } from "./tables.ts";
import type { WorkbookParts } from "./workbookParts.ts";

export interface SheetPart {
  readonly name: string;
  readonly part: string;
}

interface Change extends CellPosition {
  readonly text: string;
  /** What was read there. */
  readonly old?: string | undefined;
}

/**
 * Both row numbers count after the insertion.
 */
interface NewRow {
  readonly row: number;
  /** The row that it looks like. */
  readonly like: number;
  /**
   * Keeps the row number from the passage, from which the line's formulas count.
   */
  readonly line: CellLine;
}

/** Writes into one sheet of a workbook, from its upper rows to its lower ones. */
export class SheetEdit {
  readonly remarks: string[] = [];
  /** The cells that other ones may be calculated from. */
  readonly changed: (CellPosition & { readonly sheet: string })[] = [];
  /** They may be the headers of a table. */
  readonly #renamed: Change[] = [];
  readonly #parts: WorkbookParts;
  readonly #sheets: readonly SheetPart[];
  readonly #sheet: SheetPart;
  readonly #reader: CellReader;

  constructor(parts: WorkbookParts, sheets: readonly SheetPart[], sheet: SheetPart, reader: CellReader) {
    this.#parts = parts;
    this.#sheets = sheets;
    this.#sheet = sheet;
    this.#reader = reader;
  }

  /** `columnsIn` gives the columns of a row that hold something. */
  replaceLines(
    old: readonly CellLine[],
    lines: readonly CellLine[],
    columnsIn: (row: number) => readonly number[],
  ): void {
    const changes: Change[] = [];
    const newRows: NewRow[] = [];
    // Rows added so far, less those deleted: after two new rows above, what was row 5 is found at
    // 7.
    let shift = 0;
    // The row handled last, as it is numbered now. New rows go in behind it and look like it.
    let last: number | undefined;
    let added: CellLine[] = [];
    const addRows = () => {
      if (added.length === 0) return;
      // With nothing handled yet, new rows go in above the first old one. If that is row 5, one
      // new line becomes row 5, and its model has moved to 6. changeRows wants the model's number
      // from before the move, which is still 5.
      const after = last ?? (old[0]?.row ?? 1) + shift - 1;
      const like = last ?? after + 1 + added.length;
      this.#changeRows(after, added.length, last ?? after + 1);
      for (const [at, line] of added.entries()) newRows.push({ row: after + 1 + at, like, line });
      last = after + added.length;
      shift += added.length;
      added = [];
    };
    const pairs = alignLines(
      old.map(({ words }) => words),
      lines.map(({ words }) => words),
    );
    for (const [oldAt, at] of pairs) {
      const [before, line] = [old[oldAt ?? -1], lines[at ?? -1]];
      if (!before) {
        if (line) added.push(line);
        continue;
      }
      // Must come before the row is worked out, as it changes the shift.
      addRows();
      const row = before.row + shift;
      // A line that is gone deletes its row only if the passage named every filled column.
      // Otherwise the row holds something that the passage didn't show, so only the named cells
      // are emptied.
      if (line) changes.push(...this.#changesOf(before, line, row));
      else if (columnsIn(before.row).every((column) => before.cells.has(column))) {
        this.#changeRows(row - 1, -1, row);
        // Whatever has counted it also counts one of the rows beside it.
        for (const column of before.cells.keys()) this.#noteChange(row - 1, column).#noteChange(row, column);
        shift -= 1;
        // The row above takes over, so that lines that follow go in where the deleted row was.
        last = Math.max(last ?? 0, row - 1);
        continue;
      } else for (const column of before.cells.keys()) changes.push({ row, column, text: "" });
      last = row;
    }
    // New lines at the end have no old line behind them that would have added them.
    addRows();
    this.write(changes, newRows);
  }

  #noteChange(row: number, column: number): this {
    this.changed.push({ sheet: this.#sheet.name, row, column });
    return this;
  }

  #changesOf(old: CellLine, line: CellLine, row: number): Change[] {
    const changes = Array.from(line.cells, ([column, text]) => ({
      row,
      column,
      text,
      old: old.cells.get(column),
    }));
    // "A1: 1 | B1: 2" turned into "A1: 1" changes no text, so B1 is emptied. Turned into "A1: 3",
    // it changes A1, and B1 keeps its value.
    const real = changes.filter((each) => each.text !== each.old && !isAsAbove(each.text));
    if (real.length > 0) return real;
    // Whoever only leaves out cells wants them empty.
    return old.cells
      .keys()
      .filter((column) => !line.cells.has(column))
      .map((column) => ({ row, column, text: "" }))
      .toArray();
  }

  #changeRows(after: number, count: number, like: number): void {
    const change = { sheet: this.#sheet.name, after, count };
    for (const { row, column } of changeRows(this.#parts, this.#sheets, change, like))
      this.#noteChange(row, column);
    // After 4, a count of 2 gives rows 5 to 6. A count of -1 after 6 gives row 7, by its number
    // before it went.
    const [first, last] = [after + 1, after + Math.abs(count)];
    const rows = first === last ? `Row ${first}` : `Rows ${first} to ${last}`;
    this.remarks.push(
      `${rows} of ${this.#sheet.name} ${first === last ? "is" : "are"} ${count > 0 ? "new" : "deleted"}.`,
    );
  }

  /** The changed cells keep their looks. */
  write(changes: readonly Change[], newRows: readonly NewRow[] = []): void {
    // The XML is read here, after the rows have moved. Changes go before new rows, as a new row
    // takes its formulas from its model, which may itself have changed.
    this.#parts.change(this.#sheet.part, (xml) => {
      const rows = new SheetRows(xml);
      const names = this.#sheets.map(({ name }) => name);
      const writer = new CellWriter(this.#parts, this.#reader, names, rows.prefix);
      for (const change of changes) this.#changeCell(rows, writer, change);
      for (const newRow of newRows) this.#fillRow(rows, writer, newRow);
      this.remarks.push(...writer.remarks);
      return rows.toString();
    });
    // Waits until the sheet's own part is written. Taking the entries out of the list keeps a
    // second call from renaming them again.
    for (const { old = "", text, ...position } of this.#renamed.splice(0))
      renameTableColumn(this.#parts, this.#sheet.part, position, old, text);
  }

  #read({ attributes, content }: SheetCell): StoredCell {
    return this.#reader.read({ name: "c", attributes: "", content }, attributes);
  }

  #changeCell(rows: SheetRows, writer: CellWriter, { row, column, text: given, old = "" }: Change): void {
    const cell = rows.cell(row, column);
    const stored = cell && this.#read(cell);
    const formula = stored?.formula && `=${stored.formula.text}`;
    const name = cellReference({ row, column });
    const { text, formula: wanted, filledTo } = readCellText(given, old, stored);
    // The same formula again is no change, so the cell stays untouched.
    if (wanted !== undefined && wanted === formula) return;
    // A plain value may replace a formula only if the old passage showed the formula. A date such
    // as =DATE(2026,5,31) has nothing but numbers in it and counts as a value.
    if (wanted === undefined && formula && !/^=DATE\([\d,]+\)$/.test(formula) && !old.includes("="))
      throw new UnsupportedEdit(
        `${name} is calculated: ${formula}. Change what it is calculated from, or give that formula in old, too, to put something else in its place.`,
      );
    // A formula for B2:B9 is refused, as its other cells would lose their source. One for B2:B2
    // gives a single value and may be changed.
    if (SEVERAL_CELLS.test(cell?.content ?? ""))
      throw new UnsupportedEdit(
        `${name} gives several cells their values: ${formula}. Only the user can change it.`,
      );
    // A formula can be filled down its column: =A2*2 in B2, filled to B5, is written as =A3*2 in
    // row 3. Only the row of the end counts, and an end above the start leaves one cell.
    const end = parseCellReference(filledTo) ?? { row, column };
    for (let at = row; at <= Math.max(row, end.row); at += 1) {
      const own = at === row ? cell : rows.cell(at, column);
      const like = own ? this.#read(own) : { ...EMPTY, style: rows.styleAt(at, column) };
      const content = wanted === undefined ? text : formulaInRow(text, row, at);
      const written = writer.write(cellReference({ row: at, column }), content, like, own);
      rows.setCell(at, column, written);
      this.#noteText(cellReference({ row: at, column }), written, like);
      this.#noteChange(at, column);
    }
    // The first cell's old text may be a table's column name, which the table stores a second
    // time.
    if (stored?.type === "text") this.#renamed.push({ row, column, old: stored.value, text });
  }

  /** Sums leave out what isn't a number, and nobody sees it. */
  #noteText(name: string, written: string, { type }: StoredCell): void {
    // Only a text with a digit in it gives a remark: "1,234 pcs" may be a number gone wrong, while
    // "n/a" is surely meant as a text.
    if (type === "number" && /t="inlineStr"[^]*>[^<]*\d[^<]*</.test(written))
      this.remarks.push(
        `${name} holds a text now, where numbers stand: write them as 1234.5, and dates as 2026-05-31.`,
      );
  }

  #fillRow(rows: SheetRows, writer: CellWriter, { row, like, line }: NewRow): void {
    const above = new Map(rows.cells(like).map((cell) => [cell.column, cell]));
    // Columns of the model count as well as those of the line, as a formula may have to be carried
    // into a column that the line leaves out.
    for (const column of new Set([...above.keys(), ...line.cells.keys()])) {
      const cell = above.get(column);
      const ownFormula = cell && storedFormulaOf(cell);
      const isOwn = ownFormula !== undefined && isOfItsRow(ownFormula, like);
      const [name, given] = [cellReference({ row, column }), line.cells.get(column)];
      const style = cell ? this.#read(cell) : { ...EMPTY, style: rows.styleAt(row, column) };
      this.#noteChange(row, column);
      // Plain values of the model aren't repeated, but its formula is: D6 with =B6*C6 gives D7
      // =B7*C7.
      if (given === undefined) {
        if (isOwn)
          rows.setCell(row, column, writer.writeFormula(name, formulaInRow(ownFormula, like, row), style));
        continue;
      }
      if (isAsAbove(given)) continue;
      const { text, formula } = readCellText(given);
      // The value is written all the same, and the remark only points out the difference.
      if (isOwn && formula === undefined)
        this.remarks.push(`${name} is a fixed value, while the row beside it has =${ownFormula}.`);
      const content = formula === undefined ? text : formulaInRow(formula, line.row, row);
      const written = writer.write(name, content, style);
      rows.setCell(row, column, written);
      this.#noteText(name, written, style);
    }
  }
}

/**
 * Undefined for a cell without a formula's text. Shared formulas have theirs by now, as SheetRows
 * has written them out.
 */
const storedFormulaOf = ({ content }: SheetCell): string | undefined => {
  const formula = /<(?:\w+:)?f(?:\s[^<>]*)?>([^<]+)</.exec(content)?.[1];
  return formula === undefined ? undefined : decodeXmlEntities(formula);
};

/** One formula that gives the values of several cells. */
const SEVERAL_CELLS = /<(?:\w+:)?f\s[^<>]*\bt="array"[^<>]*\bref="(\w+):(?!\1")/;

/**
 * Stands for a cell that isn't stored, with the style set by whoever uses it. As its type is text,
 * #noteText has no remark on what is written there.
 */
const EMPTY: StoredCell = { style: 0, type: "text", value: "", lacksResult: false };
