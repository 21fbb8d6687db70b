import { convertLocalDocxDocumentToHtml } from "@corvane/client-sdk/documents/docxPreview.ts";
import { extractOfficeMarkdown } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import { convertLocalXlsxDocumentToHtml } from "@corvane/client-sdk/documents/spreadsheet/preview.ts";
import { answerCalls } from "../threads/calls.ts";

const operations = {
  docxToHtml: convertLocalDocxDocumentToHtml,
  xlsxToHtml: convertLocalXlsxDocumentToHtml,
  /** The headings hold "{number}" where the position goes. */
  toMarkdown: (bytes: Uint8Array, extension: string, headings: Record<"slide" | "sheet", string>) =>
    extractOfficeMarkdown(bytes, extension, (kind, number) =>
      headings[kind].replace("{number}", String(number)),
    ),
};

export type DocumentOperations = typeof operations;

answerCalls(operations);
