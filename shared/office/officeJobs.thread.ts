import { parentPort, workerData } from "node:worker_threads";
import { extractOfficeMarkdown, MAX_MARKDOWN_BYTES } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import { cellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { convertLocalXlsxDocumentToHtml } from "@corvane/client-sdk/documents/spreadsheet/preview.ts";
import { withLazyRowGroups } from "@corvane/client-sdk/documents/spreadsheet/rowGroups.ts";
import { openWorkbook } from "@corvane/client-sdk/documents/spreadsheet/workbook.ts";

/** A line for each row, with the address of every value, so that a reader can name cells. */
async function workbookText(bytes: Uint8Array): Promise<string> {
  let text = "";
  for await (const { name, cells, isTruncated } of (await openWorkbook(bytes)).sheets()) {
    text += `## Sheet: ${name}\n`;
    for (const [row, inRow] of cells) {
      let line = "";
      for (const [column, { value }] of inRow) {
        if (text.length + line.length > MAX_MARKDOWN_BYTES)
          return `${text}(The rest of the workbook is left out.)`;
        if (value)
          line += `${line && " | "}${cellReference({ row, column })}: ${value.replace(/\r?\n/g, "\\n")}`;
      }
      if (line) text += `${line}\n`;
    }
    if (isTruncated) text += "(This sheet has more cells than are shown.)\n";
  }
  return text;
}

const pdf = () => import("./pdf.ts");

const jobs = {
  pdfLayout: async (bytes: Uint8Array) => (await pdf()).pdfLayout(bytes),
  pdfImages: async (bytes: Uint8Array, startPage: number, maxPages: number) =>
    (await pdf()).pdfImages(bytes, startPage, maxPages),
  /** The markup of a ".xlsx" file's grid. Nothing for a file that can't be read. */
  async workbookGrid(bytes: Uint8Array, name: string): Promise<string | undefined> {
    const grid = await convertLocalXlsxDocumentToHtml({ bytes, name });
    return grid && withLazyRowGroups(new TextDecoder().decode(grid));
  },
  /** Of a ".pdf", ".docx", ".pptx" or ".xlsx" file. */
  async text(bytes: Uint8Array, extension: string): Promise<string> {
    if (extension === ".pdf") return (await pdf()).pdfText(bytes);
    if (extension === ".xlsx") return workbookText(bytes);
    return extractOfficeMarkdown(bytes, extension, (_, number) => `Slide ${number}`);
  },
};

export type OfficeJobs = typeof jobs;

const { name, values } = workerData as { name: keyof OfficeJobs; values: never[] };
parentPort?.postMessage(await (jobs[name] as (...given: never[]) => unknown)(...values));
