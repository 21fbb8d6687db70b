/*
 * Converts an Office file to Markdown through a chain of converters and reports which one
 * succeeded. MarkItDown may fail without consequence; errors of the later steps reach the caller.
 * Text from MarkItDown and from the built-in extraction passes the same normalization, which
 * rejects damaged or oversized output. For a binary format, the server returns only the modern
 * file, and the built-in extraction still makes the text.
 */
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { MARKDOWN_TOO_LARGE, MAX_MARKDOWN_BYTES } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import { OFFICE_FILE_INVALID } from "@corvane/client-sdk/documents/officePackage.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import {
  CONVERSION_UNAVAILABLE,
  type LegacyConversionRequest,
} from "../../main/personalWiki/legacyOfficeConverter.ts";
import { documentReaders } from "../documents/readers.ts";
import { runPinnedMarkItDown } from "./markItDown.ts";

const MAX_OFFICE_BYTES = 100 * 1024 * 1024;

export interface OfficeConversion {
  readonly converter: "MARKITDOWN" | "CORVANE" | "LIBREOFFICE";
  readonly markdown: string;
}

export const isPersonalWikiOfficePath = (file: string): boolean =>
  /^\.(?:doc|xls|ppt)x?$/i.test(path.extname(file));

export const officeMarkdownTitle = (file: string): string => path.parse(file).name.trim();

/**
 * Holds for the source file and for what the server sends back; zero bytes are refused in both.
 */
const isValidSize = (length: number) => length > 0 && length <= MAX_OFFICE_BYTES;

/** Text that has already lost characters is never a successful conversion. */
function normalize(text: string): string {
  if (text.includes("\uFFFD") || text.includes("\0")) throw new Error(CONVERSION_UNAVAILABLE);
  const markdown = text.replace(/\r\n?/g, "\n").trim();
  if (Buffer.byteLength(markdown) > MAX_MARKDOWN_BYTES) throw new Error(MARKDOWN_TOO_LARGE);
  return markdown;
}

/** Tries MarkItDown, then the built-in extraction, and for the binary formats the workspace's server. */
export async function convertPersonalWikiOfficeFile(
  source: string,
  locale: Locale,
  runMarkItDown = runPinnedMarkItDown,
  convertLegacy?: (request: LegacyConversionRequest) => Promise<Uint8Array>,
): Promise<OfficeConversion> {
  // The size is taken before reading, so an oversized file is never loaded into memory.
  if (!isValidSize((await stat(source)).size)) throw new Error(OFFICE_FILE_INVALID);
  const bytes = await readFile(source);
  // A failure and an empty text both end as "", so either one leads on to the next converter.
  const converted = await runMarkItDown(source)
    .then(normalize)
    .catch(() => "");
  if (converted) return { converter: "MARKITDOWN", markdown: converted };

  const t = createTranslator(locale);
  // Fills the placeholder with itself, so the headings keep "{number}" for a number to be put in
  // later.
  const number = { number: "{number}" };
  const headings = {
    slide: t("personalWiki.officeSlide", number),
    sheet: t("personalWiki.officeSheet", number),
  };
  async function extract(content: Uint8Array, extension: string): Promise<string> {
    const markdown = normalize(await documentReaders.call("toMarkdown", content, extension, headings));
    if (!markdown) throw new Error(CONVERSION_UNAVAILABLE);
    return markdown;
  }

  const extension = path.extname(source).toLowerCase();
  // Modern formats stop here even when a server converter is given. So do binary ones without it,
  // and their extraction may then throw.
  if (!convertLegacy || ![".doc", ".xls", ".ppt"].includes(extension))
    return { converter: "CORVANE", markdown: await extract(bytes, extension) };
  // Adding an "x" gives the modern counterpart: ".doc" is sent with ".docx" as its target, and the
  // reply is extracted under that extension.
  const modern = await convertLegacy({
    source: bytes,
    sourceMediaType: workbenchAttachmentMediaType(extension),
    targetMediaType: workbenchAttachmentMediaType(`${extension}x`),
  });
  if (!isValidSize(modern.length)) throw new Error(CONVERSION_UNAVAILABLE);
  return { converter: "LIBREOFFICE", markdown: await extract(modern, `${extension}x`) };
}
