/*
 * Writes the text of an Office package as Markdown. A document becomes its paragraphs, while a
 * presentation or workbook becomes one headed section for each slide or sheet. These sections are
 * made one after another and draw on a single budget, so a file that is too large throws instead
 * of coming back cut off. Text passes through `plainAsFile` or `plainAsCell` on its way into the
 * result.
 */
import { plainAsCell, plainAsFile } from "../text/fileMarkdown.ts";
import { numberedParts, openOfficePackage, readLocalDocxDocumentXml, readPartXml } from "./officePackage.ts";
import { officeXmlText, withoutRepeatedText } from "./officeText.ts";
import { CellReader } from "./spreadsheet/cells.ts";
import { columnNumber } from "./spreadsheet/references.ts";
import { listSheets } from "./spreadsheet/workbook.ts";
import { attributesOf, XmlScanner } from "./xml.ts";

export const MAX_MARKDOWN_BYTES = 10 * 1024 * 1024;
export const MARKDOWN_TOO_LARGE = "DESKTOP_PERSONAL_WIKI_DOCUMENT_TOO_LARGE";
/** The last column that a workbook can have. */
const MAX_COLUMNS = 16_384;

const paragraphs = new XmlScanner("p");
const rows = new XmlScanner("row");
const cells = new XmlScanner("c");

/** Titles of slides and sheets, by their position from 1. */
export type OfficeHeading = (kind: "slide" | "sheet", number: number) => string;

/** Paragraph by paragraph. A text box stands within the one that it belongs to, and is read before it. */
export function paragraphTexts(xml: string): string[] {
  const source = withoutRepeatedText(xml);
  const texts: string[] = [];
  // Holds the XML gathered so far for each open paragraph, the innermost last. With A, a nested
  // paragraph B, and then C, the outer one resumes after B, and the result is "B", "AC".
  const open: string[] = [];
  let from = 0;
  for (let tag = paragraphs.nextTag(source, 0); tag; tag = paragraphs.nextTag(source, tag.end)) {
    // What lies between two tags belongs to the innermost open paragraph, so it is added before
    // this tag opens or closes one.
    if (open.length > 0) open.push(open.pop() + source.slice(from, tag.start));
    from = tag.end;
    if (tag.kind === "start") open.push("");
    if (tag.kind === "end") texts.push(officeXmlText(open.pop() ?? "").trim());
  }
  const filled = texts.filter(Boolean);
  // Without any filled paragraph, the text of the whole source is tried as a single one.
  return filled.length > 0 ? filled : [officeXmlText(source).trim()].filter(Boolean);
}

/** Fails as soon as the table exceeds `budget`: padding and shared strings let a tiny sheet grow without end. */
function sheetTable(xml: string, reader: CellReader, budget: number): string {
  const table: string[][] = [];
  let [width, length] = [0, 0];
  for (const row of rows.all(xml)) {
    const texts: string[] = [];
    table.push(texts);
    for (const cell of cells.all(row.content)) {
      const attributes = attributesOf(cell);
      // "C7" gives "C", the third column; a cell without a reference is put into the first.
      const column = columnNumber(/^[a-z]*/i.exec(attributes.get("r") ?? "")?.[0] || "A");
      const stored = reader.read(cell, attributes);
      // A formula without a value to show is written out itself, after an equals sign.
      const value = reader.show(stored).text || (stored.formula?.text ? `=${stored.formula.text}` : "");
      width = Math.max(width, column);
      length += value.length;
      // Each cell of the finished table costs 3 for its separator, even an empty one. A single
      // value in the last column makes every row cost 49,152, which exceeds the full budget at 214
      // rows.
      if (column > MAX_COLUMNS || length + 3 * width * table.length > budget)
        throw new Error(MARKDOWN_TOO_LARGE);
      texts[column - 1] = plainAsCell(value.trim());
    }
  }
  // Rows without cells never reach the check above, but are padded to the full width as well.
  if (3 * width * table.length > budget) throw new Error(MARKDOWN_TOO_LARGE);
  if (width === 0) return "";
  // Markdown wants this line below the header, so the sheet's first row serves as one.
  table.splice(1, 0, Array<string>(width).fill("---"));
  // Setting the length pads short rows, and `join` writes the gaps as empty cells.
  return table.map((texts) => `| ${Object.assign(texts, { length: width }).join(" | ")} |`).join("\n");
}

/** The text of a ".docx", ".pptx" or ".xlsx" package as Markdown; empty for any other extension. */
export async function extractOfficeMarkdown(
  bytes: Uint8Array,
  extension: string,
  heading: OfficeHeading,
): Promise<string> {
  if (extension === ".docx")
    return plainAsFile(paragraphTexts((await readLocalDocxDocumentXml(bytes)) ?? "").join("\n\n"));
  if (extension !== ".pptx" && extension !== ".xlsx") return "";
  const parts = openOfficePackage(bytes);
  const kind = extension === ".pptx" ? "slide" : "sheet";
  // Slides need none of these parts, so all four stay empty, and `names` with them.
  const [workbook = "", relationships = "", sharedStrings = "", styles = ""] =
    kind === "slide"
      ? []
      : await Promise.all(
          ["workbook.xml", "_rels/workbook.xml.rels", "sharedStrings.xml", "styles.xml"].map((name) =>
            readPartXml(parts, `xl/${name}`),
          ),
        );
  // Only its name tells this year's sheet from last year's.
  const names = new Map(
    listSheets(workbook, relationships).map(({ part, name }) => [part, `: ${plainAsFile(name)}`]),
  );
  const reader = new CellReader({ workbook, sharedStrings, styles }, { areDatesFixed: true });
  const sections: string[] = [];
  let budget = MAX_MARKDOWN_BYTES;
  for (const name of numberedParts(parts, kind === "slide" ? "ppt/slides/slide" : "xl/worksheets/sheet")) {
    const xml = (await readPartXml(parts, name)) ?? "";
    const text =
      kind === "slide" ? plainAsFile(paragraphTexts(xml).join("\n\n")) : sheetTable(xml, reader, budget);
    // What one section uses is gone for the next, so the limit holds for all of them together.
    budget -= text.length;
    if (budget < 0) throw new Error(MARKDOWN_TOO_LARGE);
    // Counts the sections written, not the digits in the part's name: after "sheet1", a "sheet3"
    // is number 2.
    const title = `${heading(kind, sections.length + 1)}${names.get(name) ?? ""}`;
    sections.push(`## ${title}\n\n${text}`);
  }
  return sections.join("\n\n");
}
