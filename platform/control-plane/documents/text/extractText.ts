import { KNOWLEDGE_FILE_TYPES as TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import { decodeText, markedEncoding } from "@corvane/client-sdk/text/encoding.ts";
import type { PdfPage } from "@corvane/office/pdf.ts";
import { readWordDocument } from "@corvane/office/text/word.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { readHtml, readWebArchive } from "./html.ts";
import { readBook, readMindMap, readPresentation, readWorkbookText, writeMerged } from "./packages.ts";

async function readPdf(bytes: Uint8Array, isReviewed: boolean, isWhole: boolean): Promise<string> {
  const { pdfPages, reviewedPage } = await import("@corvane/office/pdf.ts");
  const pages: PdfPage[] = [];
  for await (const page of pdfPages(bytes, isReviewed)) pages.push(page);
  const hasText = pages.some(({ text }) => text !== "");
  return pages.map((page) => (isWhole && hasText ? reviewedPage(page) : page.text)).join("\n\n");
}

type Reader = (bytes: Uint8Array, isReviewed: boolean, isWhole: boolean) => string | Promise<string>;

const READERS = new Map<string | undefined, Reader>([
  [TYPES.get("html"), readHtml],
  [TYPES.get("mhtml"), readWebArchive],
  [TYPES.get("pdf"), readPdf],
  [TYPES.get("docx"), (bytes, isReviewed) => readWordDocument(bytes, isReviewed, writeMerged)],
  [TYPES.get("xlsx"), readWorkbookText],
  [TYPES.get("pptx"), readPresentation],
  [TYPES.get("epub"), readBook],
  [TYPES.get("xmind"), readMindMap],
  ["application/vnd.xmind.workbook", readMindMap],
]);

/** Pictures, sounds and archives have zeros, which only texts in UTF-16 have, too. */
function readPlain(bytes: Uint8Array): string {
  const text = decodeText(bytes);
  const isBinary = bytes.includes(0) && !markedEncoding(bytes) && text.includes("\ufffd");
  if (isBinary) throw new Error("The file holds no text");
  return text;
}

/**
 * What is reviewed comes with all that others have written on it and changed. Whoever takes the text for the whole
 * document also learns which pages are scans.
 */
export const extractText = async (
  bytes: Uint8Array,
  mediaType: string,
  isReviewed = false,
  isWhole = isReviewed,
): Promise<string> =>
  toPlainText(await (READERS.get(mediaType) ?? readPlain)(bytes, isReviewed, isWhole)).toWellFormed();
