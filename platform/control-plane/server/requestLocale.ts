/*
 * Picks a locale by handing the languages of the Accept-Language header to matchLocale, in the
 * order they are listed.
 */
import type { IncomingHttpHeaders } from "node:http";
import { matchLocale, type Locale } from "@corvane/localization/locales.ts";

/** The caller's locale, from Accept-Language. */
export function requestLocale(headers: IncomingHttpHeaders, fallback?: Locale): Locale {
  // "de-CH;q=0.9, en" becomes "de-CH" and "en"; the weights are dropped. Without the header the
  // list holds one empty string.
  const languages = (headers["accept-language"] ?? "").split(",");
  return matchLocale(
    languages.map((language) => language.trim().split(";")[0] ?? ""),
    fallback,
  );
}
