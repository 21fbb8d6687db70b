import type { Locale } from "@corvane/localization";

const languages: Readonly<Record<Locale, string>> = {
  "zh-CN": "zh-Hans",
  "en-US": "en",
  "ja-JP": "ja",
  "ko-KR": "ko",
};

/** What the document's language attribute says: it also chooses the fonts. */
export const htmlLanguage = (locale: Locale): string => languages[locale];
