import { escapeHtml } from "../../text/html.ts";
import { toPlainText } from "../../validation/values.ts";
import { writeZip } from "../../zip/writer.ts";
import { cellReference } from "./references.ts";

export const XLSX_MEDIA_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

interface CellFormat {
  /** An Excel number format. */
  readonly format?: string | undefined;
  readonly isBold?: boolean;
  readonly isWrapped?: boolean;
  readonly isFramed?: boolean;
}

export interface WorkbookCell extends CellFormat {
  /** Text stays text. A formula has its result here, if that is known. */
  readonly value?: string | number | boolean | undefined;
  /** Without "=". */
  readonly formula?: string;
}

export interface WorkbookSheet {
  /** At most 31 characters, none of `[]:*?/\`. */
  readonly name: string;
  /** Widths are in characters. What is typed into a text column stays text. */
  readonly columns: readonly { readonly width: number; readonly isText?: boolean }[];
  readonly rows: readonly (readonly WorkbookCell[])[];
  /** Ranges such as "A1:F1". */
  readonly merges?: readonly string[];
}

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
/** Keeps leading zeros, and "=" stays text even when the cell is edited. */
const TEXT = "@";
const FIRST_OWN_FORMAT = 164;
const FRAME = ["left", "right", "top", "bottom"]
  .map((side) => `<${side} style="thin"><color rgb="FFBFBFBF"/></${side}>`)
  .join("");

const xmlText = (text: string) => escapeHtml(toPlainText(text).replace(/[\uFFFE\uFFFF]/g, ""));

/** Collects the formats of a workbook's cells. */
class CellStyles {
  readonly #styles = new Map<string, { readonly index: number; readonly xml: string }>();
  readonly #formats: string[] = [];

  indexOf({ format = "", isBold = false, isWrapped = false, isFramed = false }: CellFormat): number {
    const key = JSON.stringify([format, isBold, isWrapped, isFramed]);
    const known = this.#styles.get(key);
    if (known) return known.index;
    if (format && !this.#formats.includes(format)) this.#formats.push(format);
    const numberFormat = format ? FIRST_OWN_FORMAT + this.#formats.indexOf(format) : 0;
    const alignment = isWrapped ? '<alignment vertical="top" wrapText="1"/>' : "";
    const index = this.#styles.size + 1;
    const xml = `<xf numFmtId="${numberFormat}" fontId="${Number(isBold)}" borderId="${Number(isFramed)}" applyNumberFormat="1" applyFont="1" applyBorder="1" applyAlignment="1">${alignment}</xf>`;
    this.#styles.set(key, { index, xml });
    return index;
  }

  toXml(): string {
    const formats = this.#formats.map(
      (format, at) => `<numFmt numFmtId="${FIRST_OWN_FORMAT + at}" formatCode="${xmlText(format)}"/>`,
    );
    const styles = ["<xf/>", ...this.#styles.values().map(({ xml }) => xml)];
    return `<styleSheet ${MAIN}>
${formats.length > 0 ? `<numFmts count="${formats.length}">${formats.join("")}</numFmts>` : ""}
<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>
<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>
<borders count="2"><border/><border>${FRAME}</border></borders><cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="${styles.length}">${styles.join("")}</cellXfs>
</styleSheet>`;
  }
}

function resultXml(
  value: WorkbookCell["value"],
): readonly [type: string, result: string | number | undefined] {
  if (typeof value === "boolean") return [' t="b"', Number(value)];
  if (typeof value !== "string") return ["", value];
  return [/^#(?:[A-Z]+[!?]|N\/A|DIV\/0!)$/.test(value) ? ' t="e"' : ' t="str"', xmlText(value)];
}

function cellXml(cell: WorkbookCell, reference: string, styles: CellStyles): string {
  const { value, formula } = cell;
  if (value === "") return cell.isFramed ? `<c r="${reference}" s="${styles.indexOf(cell)}"/>` : "";
  const start = (format = cell.format) => `<c r="${reference}" s="${styles.indexOf({ ...cell, format })}"`;
  if (typeof value === "string" && formula === undefined)
    return `${start(TEXT)} t="inlineStr"><is><t xml:space="preserve">${xmlText(value)}</t></is></c>`;
  const calculation = formula === undefined ? "" : `<f>${xmlText(formula)}</f>`;
  const [type, result] = resultXml(value);
  return `${start()}${type}>${calculation}${result === undefined ? "" : `<v>${result}</v>`}</c>`;
}

function sheetXml({ columns, rows, merges = [] }: WorkbookSheet, styles: CellStyles): string {
  const widths = columns.map(({ width, isText }, at) => {
    const style = isText ? ` style="${styles.indexOf({ format: TEXT })}"` : "";
    return `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"${style}/>`;
  });
  const data = rows.map((cells, index) => {
    const row = index + 1;
    const values = cells.map((cell, at) => cellXml(cell, cellReference({ row, column: at + 1 }), styles));
    return `<row r="${row}">${values.join("")}</row>`;
  });
  const cols = widths.length > 0 ? `<cols>${widths.join("")}</cols>` : "";
  const merged = merges.map((range) => `<mergeCell ref="${range}"/>`).join("");
  const mergeCells = merged && `<mergeCells count="${merges.length}">${merged}</mergeCells>`;
  return `<worksheet ${MAIN}>${cols}<sheetData>${data.join("")}</sheetData>${mergeCells}</worksheet>`;
}

function relationships(targets: readonly (readonly [type: string, target: string])[]): string {
  const entries = targets.map(
    ([type, target], at) =>
      `<Relationship Id="rId${at + 1}" Type="${RELATIONSHIPS}/${type}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${entries.join("")}</Relationships>`;
}

export function writeWorkbook(sheets: readonly WorkbookSheet[]): Promise<Uint8Array<ArrayBuffer>> {
  const styles = new CellStyles();
  const parts = sheets.map((sheet, at) => ({
    type: "worksheet",
    path: `worksheets/sheet${at + 1}.xml`,
    xml: sheetXml(sheet, styles),
  }));
  parts.push({ type: "styles", path: "styles.xml", xml: styles.toXml() });
  const names = sheets.map(
    ({ name }, at) => `<sheet name="${xmlText(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`,
  );
  const overrides = [{ type: "sheet.main", path: "workbook.xml" }, ...parts].map(
    ({ type, path }) => `<Override PartName="/xl/${path}" ContentType="${PART_TYPE}.${type}+xml"/>`,
  );
  const files = {
    "[Content_Types].xml": `<Types xmlns="${SCHEMAS}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${overrides.join("")}</Types>`,
    "_rels/.rels": relationships([["officeDocument", "xl/workbook.xml"]]),
    "xl/workbook.xml": `<workbook ${MAIN} xmlns:r="${RELATIONSHIPS}"><sheets>${names.join("")}</sheets><calcPr fullCalcOnLoad="1"/></workbook>`,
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

/** An XLSX workbook whose cells are all text, never formulas, below a bold header row. */
export const writeTextWorkbook = (sheets: readonly TextSheet[]): Promise<Uint8Array<ArrayBuffer>> =>
  writeWorkbook(
    sheets.map(({ name, columns, rows }) => ({
      name,
      columns: columns.map(({ width }) => ({ width, isText: true })),
      rows: [
        columns.map(({ header }) => ({ value: header, isBold: true })),
        ...rows.map((texts) => texts.map((value) => ({ value }))),
      ],
    })),
  );
