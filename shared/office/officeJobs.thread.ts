import { parentPort, workerData } from "node:worker_threads";
import { inflateRawSync } from "node:zlib";
import { convertLocalXlsxDocumentToHtml } from "@corvane/client-sdk/documents/spreadsheet/preview.ts";
import { withLazyRowGroups } from "@corvane/client-sdk/documents/spreadsheet/rowGroups.ts";
import type { Passage } from "./edit/passage.ts";
import type { DecimalMark } from "./make/cellValues.ts";
import type { htmlToText } from "./text/html.ts";

const pdf = () => import("./pdf.ts");

const jobs = {
  pdfLayout: async (bytes: Uint8Array) => (await pdf()).pdfLayout(bytes),
  pdfImages: async (bytes: Uint8Array, startPage: number, maxPages: number) =>
    (await pdf()).pdfImages(bytes, startPage, maxPages),
  /** The markup of a ".xlsx" file's grid. Nothing for a file that can't be read. */
  async workbookGrid(bytes: Uint8Array, name: string): Promise<string | undefined> {
    const grid = await convertLocalXlsxDocumentToHtml({ bytes, name }, inflateRawSync);
    return grid && withLazyRowGroups(new TextDecoder().decode(grid));
  },
  shrinkPicture: async (bytes: Uint8Array) => (await import("./picture.ts")).shrinkPicture(bytes),
  /** A ".docx" or ".xlsx" file from Markdown, and what its writer should know of it. */
  async make(markdown: string, extension: ".docx" | ".xlsx", decimals?: DecimalMark) {
    const { sealDocument } = await import("./make/seal.ts");
    if (extension === ".docx")
      return {
        bytes: await sealDocument(await (await import("./make/word.ts")).wordFromMarkdown(markdown)),
        remark: "",
      };
    const { workbookFromMarkdown } = await import("./make/workbook.ts");
    const { bytes, remark } = await workbookFromMarkdown(markdown, decimals);
    return { bytes: await sealDocument(bytes), remark };
  },
  /** Whether nobody has changed the file since it was made. */
  isAsMade: async (bytes: Uint8Array) => (await import("./make/seal.ts")).isSealed(bytes),
  /** Of a Word, PowerPoint or Excel file, by its own extension. */
  edit: async (bytes: Uint8Array, extension: string, passage: Passage) =>
    (await import("./edit/editDocument.ts")).editDocument(bytes, extension, passage),
  /** Nothing where such a file opens under that extension already. */
  asKind: async (bytes: Uint8Array, extension: string) =>
    (await import("./edit/editDocument.ts")).asKind(bytes, extension),
  filledSheets: async (bytes: Uint8Array) => (await import("./text/workbook.ts")).filledSheets(bytes),
  comments: async (bytes: Uint8Array, extension: string) =>
    (await import("./text/documentText.ts")).documentComments(bytes, extension),
  /** Of a file with one of the extensions in `READABLE`. */
  text: async (bytes: Uint8Array, extension: string) =>
    (await import("./text/documentText.ts")).documentText(bytes, extension),
  mailText: async (bytes: Uint8Array) => (await import("./text/mail.ts")).readMail(bytes),
  pageText: async (...page: Parameters<typeof htmlToText>) =>
    (await import("./text/html.ts")).htmlToText(...page),
};

export type OfficeJobs = typeof jobs;

const { name, values } = workerData as { name: keyof OfficeJobs; values: never[] };
parentPort?.postMessage(await (jobs[name] as (...given: never[]) => unknown)(...values));
