import { KNOWLEDGE_FILE_TYPES as TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { decodeText, readHtml, readWebArchive } from "./markup.ts";
import { readBook, readMindMap, readPresentation, readWordDocument, readWorkbook } from "./packages.ts";
import { readPdf } from "./pdf.ts";

const READERS = new Map<string | undefined, (bytes: Uint8Array) => string | Promise<string>>([
  [TYPES["html"], readHtml],
  [TYPES["mhtml"], readWebArchive],
  [TYPES["pdf"], readPdf],
  [TYPES["docx"], readWordDocument],
  [TYPES["xlsx"], readWorkbook],
  [TYPES["pptx"], readPresentation],
  [TYPES["epub"], readBook],
  [TYPES["xmind"], readMindMap],
  ["application/vnd.xmind.workbook", readMindMap],
]);

export const extractText = async (bytes: Uint8Array, mediaType: string): Promise<string> =>
  toPlainText(await (READERS.get(mediaType) ?? decodeText)(bytes)).toWellFormed();
