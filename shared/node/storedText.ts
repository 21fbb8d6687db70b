import { textEncodingOf } from "@corvane/client-sdk/text/encoding.ts";

/** How a text file's bytes stand for its text, so that an edit changes nothing else. */

export const BYTE_ORDER_MARK = "\uFEFF";

/** With its byte order mark. */
export const decodeStored = (bytes: Uint8Array, encoding: string): string =>
  new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes);

export async function encodeStored(content: string, encoding: string): Promise<Buffer> {
  if (encoding === "utf-8") return Buffer.from(content);
  if (encoding.startsWith("utf-16")) {
    const bytes = Buffer.from(content, "utf16le");
    return encoding === "utf-16le" ? bytes : bytes.swap16();
  }
  const { default: iconv } = await import("iconv-lite");
  return iconv.encode(content, encoding);
}

/** New content for the whole file, which keeps its byte order mark and, as models and forms give plain ones, line ends. */
export function withFormatOf(old: string, content: string): string {
  const hasWindowsEnds = old.includes("\r\n") && !/(?<!\r)\n/.test(old);
  const lines = hasWindowsEnds && !content.includes("\r") ? content.replaceAll("\n", "\r\n") : content;
  const isMarked = old.startsWith(BYTE_ORDER_MARK) && !lines.startsWith(BYTE_ORDER_MARK);
  return isMarked ? BYTE_ORDER_MARK + lines : lines;
}

/** What somebody has made of a file's text, in the file's own format; in UTF-8 where its encoding can't hold it. */
export async function storeEdited(old: Buffer, text: string): Promise<Buffer> {
  const encoding = textEncodingOf(old);
  const before = decodeStored(old, encoding);
  const content = withFormatOf(before, text);
  const bytes = await encodeStored(content, encoding);
  const isWhole =
    decodeStored(bytes, encoding) === content && old.equals(await encodeStored(before, encoding));
  return isWhole ? bytes : Buffer.from(content);
}
