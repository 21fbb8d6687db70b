import { numberedParts, openOfficePackage, readLocalDocxDocumentXml, readPartXml } from "./officePackage.ts";
import { columnNumber } from "./spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities, officeXmlText, XmlScanner, type XmlElement } from "./xml.ts";

export const MAX_MARKDOWN_BYTES = 10 * 1024 * 1024;
export const MARKDOWN_TOO_LARGE = "DESKTOP_PERSONAL_WIKI_DOCUMENT_TOO_LARGE";
/** The last column that a workbook can have. */
const MAX_COLUMNS = 16_384;

const paragraphs = new XmlScanner("p");
const stringItems = new XmlScanner("si");
const rows = new XmlScanner("row");
const cells = new XmlScanner("c");
const values = new XmlScanner("v");

/** Titles of slides and sheets, by their position from 1. */
export type OfficeHeading = (kind: "slide" | "sheet", number: number) => string;

export function paragraphTexts(xml: string): string[] {
  const texts = Array.from(paragraphs.all(xml), ({ content }) => officeXmlText(content).trim()).filter(
    Boolean,
  );
  return texts.length > 0 ? texts : [officeXmlText(xml).trim()].filter(Boolean);
}

function cellValue({ content }: XmlElement, type: string | undefined, strings: readonly string[]): string {
  if (type === "inlineStr") return officeXmlText(content);
  const value = values.first(content)?.content;
  if (value === undefined) return officeXmlText(content);
  return type === "s" ? (strings[Number.parseInt(value)] ?? "") : decodeXmlEntities(value);
}

/** Fails as soon as the table exceeds `budget`: padding and shared strings let a tiny sheet grow without end. */
function sheetTable(xml: string, strings: readonly string[], budget: number): string {
  const table: string[][] = [];
  let [width, length] = [0, 0];
  for (const row of rows.all(xml)) {
    const texts: string[] = [];
    table.push(texts);
    for (const cell of cells.all(row.content)) {
      const attributes = attributesOf(cell);
      const column = columnNumber(/^[a-z]*/i.exec(attributes.get("r") ?? "")?.[0] || "A");
      const value = cellValue(cell, attributes.get("t"), strings);
      width = Math.max(width, column);
      length += value.length;
      if (column > MAX_COLUMNS || length + 3 * width * table.length > budget)
        throw new Error(MARKDOWN_TOO_LARGE);
      texts[column - 1] = value.trim().replaceAll("|", "\\|").replace(/\r?\n/g, "<br>");
    }
  }
  if (3 * width * table.length > budget) throw new Error(MARKDOWN_TOO_LARGE);
  if (width === 0) return "";
  table.splice(1, 0, Array<string>(width).fill("---"));
  return table.map((texts) => `| ${Object.assign(texts, { length: width }).join(" | ")} |`).join("\n");
}

/** The text of a ".docx", ".pptx" or ".xlsx" package as Markdown; empty for any other extension. */
export async function extractOfficeMarkdown(
  bytes: Uint8Array,
  extension: string,
  heading: OfficeHeading,
): Promise<string> {
  if (extension === ".docx")
    return paragraphTexts((await readLocalDocxDocumentXml(bytes)) ?? "").join("\n\n");
  if (extension !== ".pptx" && extension !== ".xlsx") return "";
  const parts = openOfficePackage(bytes);
  const kind = extension === ".pptx" ? "slide" : "sheet";
  const stringsXml = (await readPartXml(parts, "xl/sharedStrings.xml")) ?? "";
  const strings = Array.from(stringItems.all(stringsXml), ({ content }) => officeXmlText(content).trim());
  const sections: string[] = [];
  let budget = MAX_MARKDOWN_BYTES;
  for (const name of numberedParts(parts, kind === "slide" ? "ppt/slides/slide" : "xl/worksheets/sheet")) {
    const xml = (await readPartXml(parts, name)) ?? "";
    const text = kind === "slide" ? paragraphTexts(xml).join("\n\n") : sheetTable(xml, strings, budget);
    budget -= text.length;
    if (budget < 0) throw new Error(MARKDOWN_TOO_LARGE);
    sections.push(`## ${heading(kind, sections.length + 1)}\n\n${text}`);
  }
  return sections.join("\n\n");
}
