/*
 * Lists the formula cells that have no stored result, each with a calculated value where one can
 * be had. Each sheet's XML is read once into a page, and all pages share one reader built from the
 * workbook, shared strings and styles. A page's index in that list, together with the cell's
 * position, is the key under which its result is asked for. Nothing is written to the parts.
 */
import { CellReader } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { missingResults } from "@corvane/client-sdk/documents/spreadsheet/formulas/results.ts";
import { CellError } from "@corvane/client-sdk/documents/spreadsheet/formulas/values.ts";
import { prefixed } from "@corvane/client-sdk/documents/spreadsheet/markup.ts";
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import type { WorkbookParts } from "../edit/workbookParts.ts";
import type { SheetPart } from "../edit/sheetEdit.ts";

const cells = prefixed("c");

export const tablesOf = (parts: WorkbookParts, sheet: string): string[] =>
  parts.related(sheet).flatMap(({ type, target }) => (type === "table" ? [parts.read(target)] : []));

/** Without a value where only the program that opens the workbook can calculate it. */
export type FormulaResult = readonly [sheet: string, cell: string, value?: string | number | boolean];

/** The results of those formulas that have none. */
export function resultsIn(parts: WorkbookParts, sheets: readonly SheetPart[]): FormulaResult[] {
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
  // The calculation is set up only if some page needs it.
  if (!pages.some(({ xml }) => reader.lacksResults(xml))) return [];
  const resultOf = missingResults(reader, pages);
  return pages.flatMap(({ name, xml }, at) =>
    Array.from(cells.all(xml)).flatMap((element): FormulaResult[] => {
      const attributes = attributesOf(element);
      const [cell = "", position] = [attributes.get("r"), parseCellReference(attributes.get("r"))];
      // Content without "<" has no child element and so no formula, which spares such cells the
      // full read.
      if (!position || !element.content.includes("<") || !reader.read(element, attributes).lacksResult)
        return [];
      // An error or no result leaves the value out; null becomes 0.
      const { value } = resultOf(at, position) ?? {};
      return [value === undefined || value instanceof CellError ? [name, cell] : [name, cell, value ?? 0]];
    }),
  );
}
