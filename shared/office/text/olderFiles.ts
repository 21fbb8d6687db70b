import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { parseCsv } from "../csv.ts";
import { markdownTable } from "./blocks.ts";
import { richText } from "./richText.ts";
import { readWordDocument } from "./word.ts";

/** Files of older programs, which many offices still send. Not a few of them are something else than they are called. */

const startOf = (bytes: Uint8Array) => Buffer.from(bytes.subarray(0, 4096)).toString("latin1");
const isPackage = (bytes: Uint8Array) => startOf(bytes).startsWith("PK");
/** The form in which programs stored all their files before 2007. */
export const isCompound = (bytes: Uint8Array) => startOf(bytes).startsWith("\xd0\xcf\x11\xe0");
const isMarkup = (bytes: Uint8Array) => /^\s*</.test(decodeText(bytes.subarray(0, 4096)));

/** Each cell ends with a tab, and a row with one more. */
const TABLE = /(?:^[^\n]*\t\n)+/gm;

const withTables = (text: string): string =>
  text
    .replace(TABLE, (rows) => {
      const cells = rows.trimEnd().split(/\t*\n/);
      return `\n${markdownTable(cells.map((row) => row.replace(/\t$/, "").split("\t")))}\n\n`;
    })
    .replace(/\n{3,}/g, "\n\n");

/** The text of a ".doc" file. */
export async function olderWordText(bytes: Uint8Array): Promise<string> {
  if (isPackage(bytes)) return readWordDocument(bytes, true);
  if (startOf(bytes).trimStart().startsWith("{\\rt")) return richText(bytes);
  if (!isCompound(bytes)) {
    const text = decodePage(bytes) ?? "";
    return isMarkup(bytes) ? (await import("./html.ts")).htmlToText(text) : text;
  }
  const { default: WordExtractor } = await import("word-extractor");
  const document = await new WordExtractor().extract(Buffer.from(bytes));
  const named = (name: string, text: string) => text.trim() && `${name}:\n${text.trim()}`;
  return [
    document.getHeaders({ includeFooters: false }),
    withTables(document.getBody()),
    document.getTextboxes({ includeHeadersAndFooters: false }),
    named("Footnotes", document.getFootnotes()),
    named("Endnotes", document.getEndnotes()),
    named("Comments", document.getAnnotations()),
    document.getFooters(),
  ]
    .map((text) => text.trim())
    .filter(Boolean)
    .join("\n\n");
}

/** Programs leave out closing tags, without which the library takes a row for a cell. */
async function closedMarkup(bytes: Uint8Array): Promise<string> {
  const page = decodePage(bytes) ?? "";
  if (/<(?:\w+:)?Workbook\b/.test(page)) return page;
  const { parse, serialize } = await import("parse5");
  return serialize(parse(page));
}

/** A workbook of any kind as a ".xlsx" file, with the cells as they are shown. */
export async function modernWorkbook(bytes: Uint8Array, extension: string): Promise<Uint8Array> {
  if (isPackage(bytes) && extension === ".xls") return bytes;
  const { read, utils, write, set_cptable: useCodePages } = await import("@e965/xlsx");
  // Banks and many other programs export web pages and plain lists under such a name. Their long numbers stay texts.
  const options = { cellNF: true, cellStyles: true, raw: true } as const;
  const isBinary = isPackage(bytes) || isCompound(bytes) || bytes.includes(0);
  if (isBinary) useCodePages(await import("@e965/xlsx/dist/cpexcel.full.mjs"));
  const workbook = isBinary
    ? read(bytes, options)
    : isMarkup(bytes)
      ? read(await closedMarkup(bytes), { ...options, type: "string" })
      : { SheetNames: ["Sheet1"], Sheets: { Sheet1: utils.aoa_to_sheet(parseCsv(decodeText(bytes))) } };
  return write(workbook, { type: "buffer", bookType: "xlsx", cellStyles: true }) as Uint8Array;
}
