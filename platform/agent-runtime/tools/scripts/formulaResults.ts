import { CellReader } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { HIDDEN_ROW, missingResults } from "@corvane/client-sdk/documents/spreadsheet/formulas/results.ts";
import {
  plainTotals,
  readTable,
  tableCells,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/tables.ts";
import { CellError } from "@corvane/client-sdk/documents/spreadsheet/formulas/values.ts";
import { prefixed } from "@corvane/client-sdk/documents/spreadsheet/markup.ts";
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { dropStaleResults } from "@corvane/office/edit/staleResults.ts";
import { WorkbookParts } from "@corvane/office/edit/workbookParts.ts";
import { openParts } from "@corvane/office/text/parts.ts";
import { sheetsOf } from "@corvane/office/text/workbook.ts";

const cells = prefixed("c");

const tablesOf = (parts: WorkbookParts, sheet: string): string[] =>
  parts.related(sheet).flatMap(({ type, target }) => (type === "table" ? [parts.read(target)] : []));

function open(workbook: Uint8Array): WorkbookParts {
  const names = Array.from(openZip(workbook), ({ name }) => name);
  return new WorkbookParts(openParts(workbook), names);
}

export type ChangedCell = readonly [sheet: string, cell: string];
/** Without a value where only the program that opens the workbook can calculate it. */
export type FormulaResult = readonly [sheet: string, cell: string, value?: string | number | boolean];

/** The results of those formulas that have none, or whose result no longer holds after these changes. */
export function formulaResults(workbook: Uint8Array, changes: readonly ChangedCell[]): FormulaResult[] {
  const parts = open(workbook);
  const sheets = sheetsOf(parts.read);
  const changed = changes.flatMap(([sheet, cell]) => {
    const position = parseCellReference(cell);
    return position ? [{ ...position, sheet }] : [];
  });
  if (changed.length > 0) dropStaleResults(parts, sheets, changed);
  const reader = new CellReader({
    workbook: parts.read("xl/workbook.xml"),
    sharedStrings: parts.read("xl/sharedStrings.xml"),
    styles: parts.read("xl/styles.xml"),
  });
  const pages = sheets.map(({ name, part }) => ({
    name,
    xml: parts.read(part),
    tables: tablesOf(parts, part),
  }));
  if (!pages.some(({ xml }) => reader.lacksResults(xml))) return [];
  const resultOf = missingResults(reader, pages);
  return pages.flatMap(({ name, xml }, at) =>
    Array.from(cells.all(xml)).flatMap((element): FormulaResult[] => {
      const attributes = attributesOf(element);
      const [cell = "", position] = [attributes.get("r"), parseCellReference(attributes.get("r"))];
      if (!position || !element.content.includes("<") || !reader.read(element, attributes).lacksResult)
        return [];
      const { value } = resultOf(at, position) ?? {};
      return [value === undefined || value instanceof CellError ? [name, cell] : [name, cell, value ?? 0]];
    }),
  );
}

const TABLE_CELLS = /"[^"]*"|[\p{L}_][\p{L}\p{N}_.]*\[(?:[^[\]']|'.|\[(?:[^[\]']|'.)*\])*\]/gu;
const OTHER_WORKBOOK = /\[\d+\]/;

export type CellFormula = readonly [sheet: string, cell: string, formula?: string];

/**
 * Formulas that name plain cells in place of tables, which scripts don't keep: Excel calls a workbook damaged whose
 * formulas name what isn't there. Without a formula where only its result can stay.
 */
export function formulasWithoutTables(
  workbook: Uint8Array,
  formulas: readonly Required<CellFormula>[],
): CellFormula[] {
  const parts = open(workbook);
  const sheets = sheetsOf(parts.read);
  const tables = sheets.flatMap(({ name, part }) =>
    tablesOf(parts, part).flatMap((xml) => readTable(xml, name) ?? []),
  );
  const hasHiddenRows = sheets.some(({ part }) => HIDDEN_ROW.test(parts.read(part)));
  return formulas.map(([sheet, cell, formula]) => {
    const { row = 0 } = parseCellReference(cell) ?? {};
    let isKnown = !OTHER_WORKBOOK.test(formula);
    const plain = (hasHiddenRows ? formula : plainTotals(formula)).replace(TABLE_CELLS, (part) => {
      if (part.startsWith('"')) return part;
      const range = tableCells(tables, part, row);
      isKnown &&= range !== undefined;
      const own = `'${sheet.replaceAll("'", "''")}'!`;
      return range?.replace(own, "").replace(/(\$[A-Z]+\$\d+):\1$/, "$1") ?? part;
    });
    return isKnown ? [sheet, cell, plain] : [sheet, cell];
  });
}
