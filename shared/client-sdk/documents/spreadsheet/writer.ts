import { escapeHtml } from "../../text/html.ts";
import { toPlainText } from "../../validation/values.ts";
import { writeZip } from "../../zip/writer.ts";
import { cellReference } from "./references.ts";

export const XLSX_MEDIA_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

export interface TextSheet {
  /** At most 31 characters, none of `[]:*?/\`. */
  readonly name: string;
  /** Widths are in characters. */
  readonly columns: readonly { readonly header: string; readonly width: number }[];
  readonly rows: readonly (readonly string[])[];
}

const SCHEMAS = "http://schemas.openxmlformats.org";
const MAIN = `xmlns="${SCHEMAS}/spreadsheetml/2006/main"`;
const RELATIONSHIPS = `${SCHEMAS}/officeDocument/2006/relationships`;
const PART_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";
const [TEXT_STYLE, HEADER_STYLE] = [1, 2];

/** Number format 49 is "Text": it keeps leading zeros, and "=" stays text even when the cell is edited. */
const STYLES = `<styleSheet ${MAIN}>
<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>
<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>
<borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="3"><xf/><xf numFmtId="49" applyNumberFormat="1"/><xf numFmtId="49" fontId="1" applyNumberFormat="1" applyFont="1"/></cellXfs>
</styleSheet>`;

const xmlText = (text: string) => escapeHtml(toPlainText(text).replace(/[\uFFFE\uFFFF]/g, ""));

function sheetXml({ columns, rows }: TextSheet): string {
  const widths = columns.map(
    ({ width }, at) =>
      `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1" style="${TEXT_STYLE}"/>`,
  );
  const data = [columns.map(({ header }) => header), ...rows].map((values, index) => {
    const style = index === 0 ? HEADER_STYLE : TEXT_STYLE;
    const cells = values.map((text, at) => {
      const reference = cellReference({ row: index + 1, column: at + 1 });
      return (
        text &&
        `<c r="${reference}" s="${style}" t="inlineStr"><is><t xml:space="preserve">${xmlText(text)}</t></is></c>`
      );
    });
    return `<row r="${index + 1}">${cells.join("")}</row>`;
  });
  return `<worksheet ${MAIN}><cols>${widths.join("")}</cols><sheetData>${data.join("")}</sheetData></worksheet>`;
}

function relationships(targets: readonly (readonly [type: string, target: string])[]): string {
  const entries = targets.map(
    ([type, target], at) =>
      `<Relationship Id="rId${at + 1}" Type="${RELATIONSHIPS}/${type}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${entries.join("")}</Relationships>`;
}

/** An XLSX workbook whose cells are all text, never formulas, below a bold header row. */
export function writeTextWorkbook(sheets: readonly TextSheet[]): Promise<Uint8Array<ArrayBuffer>> {
  const parts = [
    ...sheets.map((sheet, at) => ({
      type: "worksheet",
      path: `worksheets/sheet${at + 1}.xml`,
      xml: sheetXml(sheet),
    })),
    { type: "styles", path: "styles.xml", xml: STYLES },
  ];
  const names = sheets.map(
    ({ name }, at) => `<sheet name="${xmlText(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`,
  );
  const overrides = [{ type: "sheet.main", path: "workbook.xml" }, ...parts].map(
    ({ type, path }) => `<Override PartName="/xl/${path}" ContentType="${PART_TYPE}.${type}+xml"/>`,
  );
  const files = {
    "[Content_Types].xml": `<Types xmlns="${SCHEMAS}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${overrides.join("")}</Types>`,
    "_rels/.rels": relationships([["officeDocument", "xl/workbook.xml"]]),
    "xl/workbook.xml": `<workbook ${MAIN} xmlns:r="${RELATIONSHIPS}"><sheets>${names.join("")}</sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relationships(parts.map(({ type, path }) => [type, path])),
    ...Object.fromEntries(parts.map(({ path, xml }) => [`xl/${path}`, xml])),
  };
  return writeZip(
    Object.entries(files).map(([name, xml]) => ({
      name,
      content: `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${xml}`,
    })),
  );
}
