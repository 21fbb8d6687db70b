import { isAscii, isUtf8 } from "node:buffer";
import { guessEncoding, isUtf8ByChance, markedEncoding } from "@corvane/client-sdk/text/encoding.ts";
import type { Locale } from "@corvane/localization/locales.ts";

function beginsAsUtf8(bytes: Uint8Array): boolean {
  if (isUtf8(bytes)) return true;
  try {
    // The last character may be cut.
    new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/** Detects the encoding from the first bytes; undefined for binary content. */
export function encodingOf(beginning: Uint8Array, locale: Locale): string | undefined {
  const marked = markedEncoding(beginning);
  if (marked) return marked;
  if (beginning.subarray(0, 8_000).includes(0)) return undefined;
  const isUtf8 = isAscii(beginning) || (beginsAsUtf8(beginning) && !isUtf8ByChance(beginning));
  return isUtf8 ? "utf-8" : guessEncoding(beginning, locale);
}

/** Decodes a text that comes in pieces. The first one with more than ASCII tells the encoding. */
export class PiecewiseDecoder {
  readonly #locale: Locale;
  #decoder: TextDecoder | undefined;
  #hasBegun = false;

  constructor(locale: Locale) {
    this.#locale = locale;
  }

  /** Gives nothing for binary content. An empty piece ends the text. */
  decode(bytes: Uint8Array): string | undefined {
    if (!this.#decoder) {
      const encoding = encodingOf(bytes, this.#locale);
      if (!encoding && !this.#hasBegun) return undefined;
      this.#hasBegun = true;
      if (isAscii(bytes)) return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("latin1");
      this.#decoder = new TextDecoder(encoding);
    }
    return this.#decoder.decode(bytes, { stream: bytes.length > 0 });
  }
}
