/*
 * Reads the definitions of tables and turns formulas that speak of tables into plainer ones.
 * `readTable` makes the records that `tableCells` searches by name, to replace a structured
 * reference with a fixed range on a quoted sheet. `plainTotals` needs no record, as it only
 * rewrites the text of a SUBTOTAL over a table's column.
 */
import { attributesOf, XmlScanner } from "../../xml.ts";
import { columnName, parseCellReference } from "../references.ts";
import type { CellRange } from "../sheet.ts";

/** A table of a sheet, whose columns formulas name. */
export interface SheetTable extends CellRange {
  readonly name: string;
  readonly sheet: string;
  readonly columns: readonly string[];
  readonly headerRows: number;
  readonly totalRows: number;
}

const [tables, columns] = [new XmlScanner("table"), new XmlScanner("tableColumn")];

/** Reads the part that describes a table. */
export function readTable(xml: string, sheet: string): SheetTable | undefined {
  const table = attributesOf(tables.first(xml));
  const [start, end] = (table.get("ref") ?? "").split(":").map((corner) => parseCellReference(corner));
  // A reference to one cell has no second corner, so it gives no table.
  if (!start || !end) return undefined;
  return {
    start,
    end,
    sheet,
    name: table.get("displayName") ?? table.get("name") ?? "",
    columns: Array.from(columns.all(xml), (column) => attributesOf(column).get("name") ?? ""),
    headerRows: Number(table.get("headerRowCount") ?? 1),
    totalRows: Number(table.get("totalsRowCount") ?? 0),
  };
}

/**
 * Matches the innermost brackets without "#", so "[[#This Row],[Price]]" gives only "Price". A
 * quote escapes the character after it.
 */
const PART = /\[((?:[^[\]'#]|'.)+)\]/g;

/** The cells that "Sales[Price]" or "Sales[[#This Row],[Price]]" stand for in a row. Nothing for what is rarer. */
export function tableCells(known: readonly SheetTable[], reference: string, row: number): string | undefined {
  const [, name = "", part = ""] = /^([^[]+)(\[.*\])?$/s.exec(reference) ?? [];
  const table = known.find((each) => each.name.toLowerCase() === name.toLowerCase());
  if (!table) return undefined;
  const { start, end, headerRows, totalRows } = table;
  const [item, ...others] = part.match(/#[A-Z][a-z ]+/gi) ?? [];
  // For a table in rows 1 to 10 with one header and one total row, the data is 2 to 9. Without a
  // total row, "#totals" would be 11 to 10, which is refused below as empty.
  const rowsOf: Readonly<Record<string, readonly [number, number] | undefined>> = {
    "": [start.row + headerRows, end.row - totalRows],
    "#all": [start.row, end.row],
    "#data": [start.row + headerRows, end.row - totalRows],
    "#headers": [start.row, start.row + headerRows - 1],
    "#totals": [end.row - totalRows + 1, end.row],
    "#this row": row >= start.row && row <= end.row ? [row, row] : undefined,
  };
  const rows = rowsOf[item?.toLowerCase() ?? ""];
  const named = Array.from(part.matchAll(PART), ([, column = ""]) =>
    table.columns.findIndex((each) => each.toLowerCase() === column.replace(/'(.)/g, "$1").toLowerCase()),
  );
  // Combined items such as "#Headers" with "#Data", unknown columns and more than two columns are
  // refused.
  if (!rows || rows[1] < rows[0] || others.length > 0 || named.includes(-1) || named.length > 2)
    return undefined;
  // No column means all of them, one is both first and last, and two are the ends of a span.
  const [first = 0, last = named.length > 0 ? first : table.columns.length - 1] = named;
  const corner = (column: number, at: number) => `$${columnName(start.column + column)}$${at}`;
  return `'${table.sheet.replaceAll("'", "''")}'!${corner(first, rows[0])}:${corner(last, rows[1])}`;
}

/**
 * The keys have to cover the codes that the pattern of `plainTotals` lets through, 1 to 5 and 9,
 * or "undefined" would end up in the formula.
 */
const TOTALS = new Map(
  Object.entries({ 1: "AVERAGE", 2: "COUNT", 3: "COUNTA", 4: "MAX", 5: "MIN", 9: "SUM" }),
);

/** What stands below a table's columns, such as "SUBTOTAL(109,Sales[Price])", where no row is hidden. */
export const plainTotals = (formula: string): string =>
  formula.replace(
    /\bSUBTOTAL\((?:10)?([1-59]),([^(),]+\[[^(),]+\])\)/gi,
    (_, code: string, column: string) => `${TOTALS.get(code)}(${column})`,
  );
