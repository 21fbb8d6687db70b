/*
 * Turns the bytes of a document into text, choosing the reader by the file's extension. Older and
 * open spreadsheets are first made into modern workbooks, so they share one path with ".xlsx":
 * each row becomes a line in which every value stands behind its address. Slides become headed
 * blocks instead. Extensions are compared as they stand, so they need their dot and lower case.
 */
import { columnName } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { repeated } from "./blocks.ts";
import { readSlides } from "./presentation.ts";
import { readWordDocument, wordComments } from "./word.ts";
import { readWorkbook, type TextCell, type TextRow } from "./workbook.ts";

/** Documents for a reader who has to name and change what stands in them. */

const MAX_LENGTH = 10_000_000;

/** A workbook's cell as agents read it. */
export function cellText({ text, exact, formula }: TextCell): string {
  const details = [exact, formula].filter(Boolean).join(" ");
  // A line break within a cell becomes a visible `\n`, as a real one would split the line of its
  // row.
  const line = text.replace(/\r?\n/g, "\\n");
  // The text `12%` with the exact value 0.123 gives `12% (0.123)`. Without text, the details stand
  // alone and without brackets; a cell with neither gives an empty string.
  return text && details ? `${line} (${details})` : line || details;
}

function rowText({ number, cells, merged }: TextRow): string {
  const own = cells.map((cell) => ({ column: cell.column, text: cellText(cell) }));
  const above = merged.map(({ column, text }) => ({ column, text: repeated(text) }));
  // Merged values are put first and the sort is stable, so in the same column they stay before the
  // cell's own text.
  return [...above, ...own]
    .toSorted((one, other) => one.column - other.column)
    .map(({ column, text }) => `${columnName(column)}${number}: ${text}`)
    .join(" | ");
}

/** A line for each row, with the address of every value. */
async function workbookText(bytes: Uint8Array): Promise<string> {
  let text = "";
  for await (const { name, isHidden, hiddenColumns, comments, links, boxes, rows } of readWorkbook(bytes)) {
    text += `## Sheet: ${name}${isHidden ? " (hidden)" : ""}\n`;
    if (hiddenColumns.length > 0) text += `(Hidden columns: ${hiddenColumns.join(", ")})\n`;
    for (const row of rows) {
      // The length is that of all sheets so far, checked before each row, so the last addition can
      // exceed the limit. Returning here also drops this sheet's boxes, comments and links, and
      // the sheets after it.
      if (text.length > MAX_LENGTH) return `${text}(The rest of the workbook is left out.)`;
      text += `${rowText(row)}${row.isHidden ? " (hidden row)" : ""}\n`;
    }
    for (const box of boxes) text += `Text over the cells: ${box}\n`;
    for (const { cell, text: comment } of comments) text += `Comment on ${cell}: ${comment}\n`;
    for (const [cell, address] of links) text += `Link at ${cell}: ${address}\n`;
  }
  return text;
}

/**
 * Hidden slides are counted as well, so a slide's number is its place among all that were read.
 */
const presentationText = (bytes: Uint8Array) =>
  readSlides(bytes)
    .map(({ blocks, notes, comments, links, isHidden }, index) =>
      [
        `## Slide ${index + 1}${isHidden ? " (hidden)" : ""}`,
        ...blocks,
        ...(notes.length > 0 ? [`Speaker's notes: ${notes.join("\n")}`] : []),
        ...comments.map((comment) => `Comment: ${comment}`),
        ...links,
      ].join("\n\n"),
    )
    .join("\n\n");

/** What is noted in a ".docx" or ".pptx" file, and stands on none of its pages. */
export function documentComments(bytes: Uint8Array, extension: string): readonly string[] {
  if (extension === ".pptx") return readSlides(bytes).flatMap(({ comments }) => comments);
  return extension === ".docx" ? wordComments(bytes) : [];
}

/** Of a file with one of the extensions in `READABLE`. */
export async function documentText(bytes: Uint8Array, extension: string): Promise<string> {
  if (extension === ".pdf") return (await import("../pdf.ts")).pdfText(bytes);
  if (extension === ".doc" || extension === ".rtf")
    return (await import("./olderFiles.ts")).olderWordText(bytes);
  if (extension === ".odt" || extension === ".odp")
    return (await import("./openDocument.ts")).openDocumentText(bytes);
  if (extension === ".xls" || extension === ".ods")
    return workbookText(await (await import("./olderFiles.ts")).modernWorkbook(bytes, extension));
  if (extension === ".xlsx") return workbookText(bytes);
  // Whatever no line above has caught ends here, so an unknown extension is read as a Word
  // document.
  return extension === ".pptx" ? presentationText(bytes) : readWordDocument(bytes, true, repeated);
}
