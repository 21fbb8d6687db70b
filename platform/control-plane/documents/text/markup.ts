import { decoderFor } from "@corvane/client-sdk/text/decodePage.ts";
import { decodeHTML } from "entities";

/** Just enough of XML to get at its text, and the encodings of text files. */

/** The elements of this name, which must not nest. */
export const elementsOf = (xml: string, name: string): { readonly tag: string; readonly content: string }[] =>
  [...xml.matchAll(new RegExp(`<${name}((?:\\s[^<>]*?)?)(?:/>|>(.*?)</${name}>)`, "gs"))].map(
    ([, tag = "", content = ""]) => ({
      tag,
      content,
    }),
  );

export const attributeOf = (tag: string, name: string): string =>
  decodeHTML(new RegExp(`\\s${name}=(["'])(.*?)\\1`).exec(tag)?.[2] ?? "");

/** UTF-16 by its byte-order mark, else UTF-8, else the declared encoding or that of Chinese Windows. */
export function decodeText(bytes: Uint8Array, declared = "gb18030"): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return (decoderFor(declared) ?? new TextDecoder("gb18030")).decode(bytes);
  }
}
