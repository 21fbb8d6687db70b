const HEAD_BYTES = 4096;
const HEADER = /charset\s*=\s*["']?([^;\s"']+)/i;
const META = /<meta\b[^<>]*?charset\s*=\s*["']?\s*([\w.:-]+)/i;

/** Nothing for an unknown encoding. */
export const decoderFor = (label: string | undefined) => {
  try {
    return new TextDecoder(label);
  } catch {
    return undefined;
  }
};

function ownDecoder(page: Uint8Array): TextDecoder | undefined {
  if (page[0] === 0xff && page[1] === 0xfe) return new TextDecoder("utf-16le");
  if (page[0] === 0xfe && page[1] === 0xff) return new TextDecoder("utf-16be");
  const head = new TextDecoder("latin1").decode(page.subarray(0, HEAD_BYTES)).replace(/<!--.*?-->/gs, "");
  const decoder = decoderFor(META.exec(head)?.[1]);
  // What can be read as letters of one byte is no UTF-16, whatever it says.
  return decoder?.encoding.startsWith("utf-16") ? undefined : decoder;
}

/** The text of a web page in the encoding of its header, else in its own, else in UTF-8. Nothing for an unknown header. */
export function decodePage(page: Uint8Array, contentType = ""): string | undefined {
  const [, label] = HEADER.exec(contentType) ?? [];
  const decoder = label === undefined ? (ownDecoder(page) ?? new TextDecoder()) : decoderFor(label);
  return decoder?.decode(page);
}
