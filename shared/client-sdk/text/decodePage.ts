import { decodeText, decoderFor, markedEncoding, textEncodingOf } from "./encoding.ts";

const HEAD_BYTES = 4096;
const HEADER = /charset\s*=\s*["']?([^;\s"']+)/i;
const META = /<meta\b[^<>]*?charset\s*=\s*["']?\s*([\w.:-]+)/i;

function ownDecoder(page: Uint8Array): TextDecoder | undefined {
  const marked = markedEncoding(page);
  if (marked) return new TextDecoder(marked);
  const head = new TextDecoder("latin1").decode(page.subarray(0, HEAD_BYTES)).replace(/<!--.*?-->/gs, "");
  const decoder = decoderFor(META.exec(head)?.[1]);
  // What can be read as letters of one byte is no UTF-16, whatever it says.
  return decoder?.encoding.startsWith("utf-16") ? undefined : decoder;
}

/** The encoding of a page that comes without a header: its own, else what it looks like. */
export const pageEncodingOf = (page: Uint8Array): string =>
  ownDecoder(page)?.encoding ?? textEncodingOf(page);

/** The text of a web page in the encoding of its header, else in its own, else in what it looks like. Nothing for an unknown header. */
export function decodePage(page: Uint8Array, contentType = ""): string | undefined {
  const [, label] = HEADER.exec(contentType) ?? [];
  if (label !== undefined) return decoderFor(label)?.decode(page);
  return ownDecoder(page)?.decode(page) ?? decodeText(page);
}
