/*
 * Works out values for cells that a workbook stores without a result. Each sheet's XML is read
 * into a sparse grid of values and formulas, which goes to `calculator` together with the tables
 * and names. The function returned at the end answers by sheet index and cell position. Positions
 * count from 1 but the grid from 0, so both ends subtract one.
 */
import { attributesOf } from "../../xml.ts";
import type { CellReader, StoredCell } from "../cells.ts";
import { prefixed } from "../markup.ts";
import { parseCellReference, type CellPosition } from "../references.ts";
import { calculator, type CalculatedSheet } from "./calculate.ts";
import { filledFormula } from "./references.ts";
import { plainTotals, readTable } from "./tables.ts";
import { CellError, type Cell } from "./values.ts";

const [rows, cells] = [prefixed("row"), prefixed("c")];

/** Dates may be stored with the text that they show. */
const A_DATE = /^DATE\(\d+,\d+,\d+\)$/;
export const HIDDEN_ROW = /<(?:\w+:)?row\s[^<>]*\bhidden="(?:1|true)"/i;

function valueOf({ type, value }: StoredCell): Cell["value"] {
  // Has to come before the number case, because Number("") would be 0 rather than empty.
  if (value === "") return null;
  if (type === "number") return Number(value);
  if (type === "boolean") return value === "TRUE";
  return type === "error" ? new CellError(value) : value;
}

function readCalculatedSheet(
  reader: CellReader,
  { name, xml }: SheetXml,
  hasHiddenRows: boolean,
): CalculatedSheet {
  const found: (Cell & { formula?: string })[][] = [];
  const shares = new Map<string, { readonly text: string; readonly position: CellPosition }>();
  for (const row of rows.all(xml)) {
    for (const element of cells.all(row.content)) {
      const attributes = attributesOf(element);
      const position = parseCellReference(attributes.get("r"));
      if (!position) continue;
      const cell = reader.read(element, attributes);
      const { text = "", share } = cell.formula ?? {};
      // Only the cell that carries the text of a shared formula is recorded. It has to be read
      // before the cells that refer to it, which bring just the share's key.
      if (share !== undefined && text !== "") shares.set(share, { text, position });
      const inRow = (found[position.row - 1] ??= []);
      const format = reader.formats.patternOf(cell.style);
      if (cell.lacksResult || A_DATE.test(text)) {
        const source = text === "" && share !== undefined ? shares.get(share) : undefined;
        // If C2 shares "A2*B2", C5 gets "A5*B5".
        const formula = source ? filledFormula(source.text, source.position, position) : text;
        const plain = hasHiddenRows ? formula : plainTotals(formula);
        inRow[position.column - 1] = { value: null, formula: plain, format };
      } else inRow[position.column - 1] = { value: valueOf(cell), format };
    }
  }
  // Rows and cells that the XML leaves out are holes in the arrays and read as undefined.
  return { name, rowCount: found.length, cellAt: (row, column) => found[row]?.[column] };
}

/** Gives the results that a workbook lacks, by a sheet's place in the list and a cell's position. */
export type MissingResults = (sheet: number, position: CellPosition) => Cell | undefined;

export interface SheetXml {
  readonly name: string;
  readonly xml: string;
  /** The parts that describe its tables. */
  readonly tables: readonly string[];
}

export function missingResults(
  reader: CellReader,
  sheets: readonly SheetXml[],
  maxReadCells?: number,
): MissingResults {
  // One hidden row in any sheet keeps every SUBTOTAL as it is, since a formula may total a table
  // of another sheet and codes such as 109 skip hidden rows.
  const hasHiddenRows = sheets.some(({ xml }) => HIDDEN_ROW.test(xml));
  // Functions give dates as days since 1900.
  if (reader.countsFrom1904) return () => undefined;
  const calculated = sheets.map((sheet) => readCalculatedSheet(reader, sheet, hasHiddenRows));
  // A part without a readable range adds no table.
  const tables = sheets.flatMap((sheet) => sheet.tables.flatMap((xml) => readTable(xml, sheet.name) ?? []));
  const resultOf = calculator(calculated, { names: reader.names, tables }, maxReadCells);
  return (at, { row, column }) => {
    const sheet = calculated[at];
    return sheet && resultOf(sheet, row - 1, column - 1);
  };
}
