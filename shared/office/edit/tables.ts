import {
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { WORKSHEET, type WorkbookParts } from "./workbookParts.ts";

const tables = new XmlScanner("table");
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
    if (type !== "table") continue;
    const table = attributesOf(tables.first(parts.read(target)));
    const [start, end] = (table.get("ref") ?? "").split(":").map((corner) => parseCellReference(corner));
    if (!start || !end || start.row !== row || column < start.column || column > end.column) continue;
    if (table.get("headerRowCount") === "0") continue;
    let at = start.column;
    parts.change(target, (xml) =>
      xml.replace(COLUMN, (whole, tag: string) => (at++ === column ? tag + escapeHtml(name) : whole)),
    );
    const title = table.get("displayName") ?? table.get("name") ?? "";
    parts.changeEach(WORKSHEET, (xml) =>
      xml.replace(/(<(?:\w+:)?f(?:\s[^<>]*)?>)([^<]*\[[^<]*)(?=<)/g, (whole, tag: string, formula: string) =>
        formula.includes(`${title}[`)
          ? tag + escapeHtml(decodeXmlEntities(formula).replaceAll(`[${old}]`, `[${name}]`))
          : whole,
      ),
    );
  }
}
