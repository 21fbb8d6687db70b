import { KNOWLEDGE_FILE_TYPES as TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { readWordDocument } from "@corvane/office/text/word.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { readHtml, readWebArchive } from "./html.ts";
import { readBook, readMindMap, readPresentation, readWorkbookText } from "./packages.ts";

async function readPdf(bytes: Uint8Array): Promise<string> {
  const { pdfPages } = await import("@corvane/office/pdf.ts");
  const pages: string[] = [];
  for await (const page of pdfPages(bytes)) pages.push(page);
  return pages.join("\n\n");
}

const READERS = new Map<string | undefined, (bytes: Uint8Array) => string | Promise<string>>([
  [TYPES.get("html"), readHtml],
  [TYPES.get("mhtml"), readWebArchive],
  [TYPES.get("pdf"), readPdf],
  [TYPES.get("docx"), readWordDocument],
  [TYPES.get("xlsx"), readWorkbookText],
  [TYPES.get("pptx"), readPresentation],
  [TYPES.get("epub"), readBook],
  [TYPES.get("xmind"), readMindMap],
  ["application/vnd.xmind.workbook", readMindMap],
]);

export const extractText = async (bytes: Uint8Array, mediaType: string): Promise<string> =>
  toPlainText(await (READERS.get(mediaType) ?? decodeText)(bytes)).toWellFormed();
