import type { Locale } from "@corvane/localization/locales.ts";

/** What older programs write on computers of a language. */
const LEGACY: Readonly<Record<Locale, string>> = {
  "zh-CN": "gb18030",
  "ja-JP": "shift_jis",
  "ko-KR": "euc-kr",
  "en-US": "windows-1252",
};

function isUtf8(bytes: Uint8Array): boolean {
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
  if (beginning[0] === 0xff && beginning[1] === 0xfe) return "utf-16le";
  if (beginning[0] === 0xfe && beginning[1] === 0xff) return "utf-16be";
  if (beginning.subarray(0, 8_000).includes(0)) return undefined;
  return isUtf8(beginning) ? "utf-8" : LEGACY[locale];
}
