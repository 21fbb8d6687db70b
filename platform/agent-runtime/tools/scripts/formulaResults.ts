/*
 * Answers two questions about a workbook's formulas: which results are missing or out of date, and
 * how a formula reads without its tables. Both functions open the workbook anew and find its
 * sheets first. `formulaResults` lets stale results go before it asks for results, and that order
 * matters because both steps share the same parts.
 */
import { HIDDEN_ROW } from "@corvane/client-sdk/documents/spreadsheet/formulas/results.ts";
import {
  plainTotals,
  readTable,
  tableCells,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/tables.ts";
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { dropStaleResults } from "@corvane/office/edit/staleResults.ts";
import { WorkbookParts } from "@corvane/office/edit/workbookParts.ts";
import { resultsIn, tablesOf, type FormulaResult } from "@corvane/office/revise/results.ts";
import { openParts } from "@corvane/office/text/parts.ts";
import { sheetsOf } from "@corvane/office/text/workbook.ts";

function open(workbook: Uint8Array): WorkbookParts {
  const names = Array.from(openZip(workbook), ({ name }) => name);
  return new WorkbookParts(openParts(workbook), names);
}

export type ChangedCell = readonly [sheet: string, cell: string];

/** The results of those formulas that have none, or whose result no longer holds after these changes. */
export function formulaResults(workbook: Uint8Array, changes: readonly ChangedCell[]): FormulaResult[] {
  const parts = open(workbook);
  const sheets = sheetsOf(parts.read);
  // A change whose cell can't be parsed is left out. If none is left, no result is dropped.
  const changed = changes.flatMap(([sheet, cell]) => {
    const position = parseCellReference(cell);
    return position ? [{ ...position, sheet }] : [];
  });
  if (changed.length > 0) dropStaleResults(parts, sheets, changed);
  return resultsIn(parts, sheets);
}

/**
 * Strings are matched, too, so that brackets within quotes are passed over whole instead of being
 * taken for a table. One level of inner brackets fits, as in Stock[[#This Row],[Count]].
 */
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
  // One sheet with a hidden row is enough to keep `plainTotals` away from the formulas of all
  // sheets.
  const hasHiddenRows = sheets.some(({ part }) => HIDDEN_ROW.test(parts.read(part)));
  return formulas.map(([sheet, cell, formula]) => {
    const { row = 0 } = parseCellReference(cell) ?? {};
    let isKnown = !OTHER_WORKBOOK.test(formula);
    const plain = (hasHiddenRows ? formula : plainTotals(formula)).replace(TABLE_CELLS, (part) => {
      if (part.startsWith('"')) return part;
      const range = tableCells(tables, part, row);
      // One reference that can't be resolved costs the whole formula: the cell then comes back
      // without a third item.
      isKnown &&= range !== undefined;
      // A range on the formula's own sheet needs no sheet name, and one of a single cell no colon:
      // on Stock, 'Stock'!$A$2:$A$2 becomes $A$2.
      const own = `'${sheet.replaceAll("'", "''")}'!`;
      return range?.replace(own, "").replace(/(\$[A-Z]+\$\d+):\1$/, "$1") ?? part;
    });
    return isKnown ? [sheet, cell, plain] : [sheet, cell];
  });
}
