import { inflateRawSync } from "node:zlib";
import { convertLocalDocxDocumentToHtml } from "@corvane/client-sdk/documents/docxPreview.ts";
import { extractOfficeMarkdown } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import { convertLocalXlsxDocumentToHtml } from "@corvane/client-sdk/documents/spreadsheet/preview.ts";
import { serveCalls, transferred } from "../threads/calls.ts";

type NamedFile = Parameters<typeof convertLocalXlsxDocumentToHtml>[0];

const operations = {
  async docxToHtml(file: NamedFile) {
    const html = await convertLocalDocxDocumentToHtml(file);
    return html === undefined ? undefined : transferred(new TextEncoder().encode(html));
  },
  xlsxToHtml: async (file: NamedFile) =>
    transferred(await convertLocalXlsxDocumentToHtml(file, inflateRawSync)),
  comments: async (bytes: Uint8Array, extension: string) =>
    (await import("@corvane/office/text/documentText.ts")).documentComments(bytes, extension),
  /** The headings hold "{number}" where the position goes. */
  toMarkdown: (bytes: Uint8Array, extension: string, headings: Record<"slide" | "sheet", string>) =>
    extractOfficeMarkdown(bytes, extension, (kind, number) =>
      headings[kind].replace("{number}", String(number)),
    ),
};

export type DocumentOperations = typeof operations;

serveCalls(operations);
