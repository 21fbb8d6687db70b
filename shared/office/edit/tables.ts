/*
 * Carries a changed table header over to the rest of the workbook. renameTableColumn looks for a
 * table whose header row holds the cell, renames the column in the table's own part, then rewrites
 * formulas that mention the table.
 */
import { readTable } from "@corvane/client-sdk/documents/spreadsheet/formulas/tables.ts";
import type { CellPosition } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import type { WorkbookParts } from "./workbookParts.ts";

const FORMULA_PART = /^xl\/(?:workbook|(?:worksheets|tables)\/[^/]+)\.xml$/;
const FORMULA =
  /(<(?:\w+:)?(?:f|definedName|calculatedColumnFormula|totalsRowFormula)(?:\s[^<>]*)?>)([^<]*\[[^<]*)(?=<)/g;
const COLUMN = /(<(?:\w+:)?tableColumn\s(?:[^<>]*?\s)?name=")([^"]*)/g;

/** Excel calls a file damaged in which a table's column has another name than its header. */
export function renameTableColumn(
  parts: WorkbookParts,
  sheetPart: string,
  { row, column }: CellPosition,
  old: string,
  name: string,
): void {
  for (const { type, target } of parts.related(sheetPart)) {
    const table = type === "table" ? readTable(parts.read(target), "") : undefined;
    if (!table || table.headerRows === 0 || row !== table.start.row) continue;
    // Goes up by one with each tableColumn element. In a table that starts at column 3, a header
    // in column 5 belongs to the third element.
    let at = table.start.column;
    if (column < at || column > table.end.column) continue;
    parts.change(target, (xml) =>
      xml.replace(COLUMN, (whole, tag: string) => (at++ === column ? tag + escapeHtml(name) : whole)),
    );
    // Names are compared decoded, as a header like "A&B" is stored escaped, and the result is
    // escaped again.
    parts.changeEach(FORMULA_PART, (xml) =>
      xml.replace(FORMULA, (whole, tag: string, formula: string) =>
        formula.includes(`${table.name}[`)
          ? tag + escapeHtml(decodeXmlEntities(formula).replaceAll(`[${old}]`, `[${name}]`))
          : whole,
      ),
    );
  }
}
