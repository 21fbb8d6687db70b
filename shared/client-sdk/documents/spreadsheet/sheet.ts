/*
 * Turns the XML of one worksheet into a `Sheet`: its cells by row and column, its sizes, hidden
 * rows, frozen rows and merges. `readSheet` walks the rows once and leaves the meaning of each
 * kept cell to the caller's `ReadCell`. The furthest cell it meets and the declared dimension
 * together give the area to show, which must be known before the merges are read, as those that
 * reach outside it are dropped. Limits on cells and columns cut the result rather than fail.
 */
import { attributesOf, type XmlElement } from "../xml.ts";
import { attribute, clamp, finiteNumber, indexNumber, prefixed, unprefixed } from "./markup.ts";
import { parseCellReference, type CellPosition } from "./references.ts";

export const MAX_XLSX_ROWS = 5000;
export const MAX_XLSX_COLUMNS = 256;
export const MAX_XLSX_CELLS = 100_000;
const MAX_ROW_NUMBER = 1_048_576;
const MAX_MERGES = 2000;
const MAX_MERGED_CELLS = 10_000;

export interface Cell {
  readonly style: number;
  /** As a spreadsheet program shows it. */
  readonly value: string;
  /** What is stored, where the value leaves some of it out. */
  readonly exact?: string | undefined;
  readonly isNumber: boolean;
}

/**
 * Called once for each cell that is kept, in the order of the file and before the sheet is
 * returned.
 */
export type ReadCell = (
  element: XmlElement,
  attributes: ReadonlyMap<string, string>,
  position: CellPosition,
) => Cell;

/**
 * Both corners belong to the range.
 */
export interface CellRange {
  readonly start: CellPosition;
  readonly end: CellPosition;
}

export interface Sheet {
  readonly name: string;
  /** By row number, then by column number. */
  readonly cells: ReadonlyMap<number, ReadonlyMap<number, Cell>>;
  /** Whether the limits left cells out of `cells`. */
  readonly isTruncated: boolean;
  /** The area to show. */
  readonly rowCount: number;
  readonly columnCount: number;
  /** In pixels, by number; 0 where the file names no width. */
  readonly columnWidths: Uint16Array;
  readonly rowHeights: ReadonlyMap<number, number>;
  /** Hidden by hand or by a filter. */
  readonly hiddenRows: ReadonlySet<number>;
  readonly frozenRows: number;
  readonly merges: readonly CellRange[];
}

const scan = {
  columns: unprefixed("col"),
  merges: unprefixed("mergeCell"),
  rows: prefixed("row"),
  cells: prefixed("c"),
  dimension: prefixed("dimension"),
  pane: prefixed("pane"),
};

/**
 * Indexed by column number, so slot 0 stays unused. A width of 10 characters becomes 10 * 7 + 5 =
 * 75 pixels. Hidden columns keep 0, just like those without a width.
 */
function spreadsheetColumnWidths(xml: string): Uint16Array {
  const widths = new Uint16Array(MAX_XLSX_COLUMNS + 1);
  for (const element of scan.columns.all(xml)) {
    const column = attributesOf(element);
    const width = finiteNumber(column.get("width"));
    if (width === undefined || column.get("hidden") === "1") continue;
    const first = indexNumber(column.get("min")) || 1;
    // The end of `fill` is exclusive, hence the + 1. A `max` beyond the last column is cut off at
    // the end of the array.
    widths.fill(
      clamp(Math.round(width * 7 + 5), 36, 480),
      first,
      (indexNumber(column.get("max")) ?? first) + 1,
    );
  }
  return widths;
}

/**
 * Skips what can't be shown as a merge: a lone cell, a range outside the area, reversed corners,
 * or too many cells.
 */
function spreadsheetMerges(xml: string, rowCount: number, columnCount: number): CellRange[] {
  const merges = [];
  for (const element of scan.merges.all(xml).take(MAX_MERGES)) {
    // The limit of 3 keeps a third part visible, so "A1:B2:C3" is rejected and not read as
    // "A1:B2".
    const [start, end, ...more] = (attribute(element, "ref") ?? "")
      .split(":", 3)
      .map((part) => parseCellReference(part));
    if (!start || !end || more.length > 0 || end.row > rowCount || end.column > columnCount) continue;
    const [rows, columns] = [end.row - start.row + 1, end.column - start.column + 1];
    if (rows > 0 && columns > 0 && rows * columns <= MAX_MERGED_CELLS) merges.push({ start, end });
  }
  return merges;
}

export function readSheet(name: string, xml: string, readCell: ReadCell): Sheet {
  const cells = new Map<number, Map<number, Cell>>();
  const rowHeights = new Map<number, number>();
  const hiddenRows = new Set<number>();
  // Both start at 1, so even a sheet without cells has an area of one cell.
  let [lastRow, lastColumn, count, isTruncated] = [1, 1, 0, false];
  for (const element of scan.rows.all(xml)) {
    const row = attributesOf(element);
    const [number, height] = [indexNumber(row.get("r")) ?? lastRow, finiteNumber(row.get("ht"))];
    // From points to pixels: 15 points become 20 pixels.
    if (height !== undefined && number <= MAX_XLSX_ROWS)
      rowHeights.set(number, clamp(Math.round((height * 4) / 3), 18, 240));
    if (["1", "true"].includes(row.get("hidden") ?? "")) hiddenRows.add(number);
    for (const cell of scan.cells.all(element.content)) {
      // Prepared rows and columns, which have a format only, are no loss.
      const isFilled = cell.content !== "";
      // At the limit the search goes on only to learn whether a filled cell is lost. The break
      // leaves this row's cells, while later rows still give their heights and hidden state.
      if (count >= MAX_XLSX_CELLS) {
        isTruncated ||= isFilled;
        if (isTruncated) break;
        continue;
      }
      const attributes = attributesOf(cell);
      const position = parseCellReference(attributes.get("r"));
      // A cell without a usable reference can't be placed, so it is skipped and doesn't mark the
      // sheet as truncated.
      if (!position || position.row > MAX_ROW_NUMBER) continue;
      if (position.column > MAX_XLSX_COLUMNS) {
        isTruncated ||= isFilled;
        continue;
      }
      // Cells with a format only count too, as they also take up room in the map.
      count += 1;
      // The cell's own reference decides its row, not the row element around it. A repeated
      // reference replaces the earlier cell but is counted again.
      const inRow = cells.get(position.row) ?? new Map<number, Cell>();
      cells.set(position.row, inRow.set(position.column, readCell(cell, attributes, position)));
      lastRow = Math.max(lastRow, position.row);
      lastColumn = Math.max(lastColumn, position.column);
    }
  }
  // Takes the part after the last colon: "A1:AW70" gives AW70. Without a colon the index is -1 + 1
  // = 0, so the whole text is read.
  const dimension = attribute(scan.dimension.first(xml), "ref") ?? "";
  const corner = parseCellReference(dimension.slice(dimension.lastIndexOf(":") + 1));
  // The dimension can widen the area but not cut off cells that were read: with "A1" declared and
  // a cell in C7, there are 7 rows and 3 columns.
  const rowCount = clamp(corner?.row ?? 1, lastRow, MAX_XLSX_ROWS);
  const columnCount = clamp(corner?.column ?? 1, lastColumn, MAX_XLSX_COLUMNS);
  return {
    name,
    cells,
    isTruncated,
    rowCount,
    columnCount,
    columnWidths: spreadsheetColumnWidths(xml),
    rowHeights,
    hiddenRows,
    frozenRows: clamp(Math.floor(finiteNumber(attribute(scan.pane.first(xml), "ySplit")) ?? 0), 0, 10),
    merges: spreadsheetMerges(xml, rowCount, columnCount),
  };
}
