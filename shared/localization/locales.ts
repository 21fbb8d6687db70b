export const supportedLocales = ["en-US", "zh-CN", "ja-JP", "ko-KR"] as const;

export type Locale = (typeof supportedLocales)[number];

export const defaultLocale: Locale = "zh-CN";

export function isSupportedLocale(value: unknown): value is Locale {
  return supportedLocales.includes(value as Locale);
}

const language = (tag: string) => tag.split("-", 1)[0]?.toLowerCase();

/** The locale that serves the first of the preferred languages that the product speaks, whatever its region. */
export function matchLocale(preferred: readonly string[], fallback: Locale = defaultLocale): Locale {
  for (const tag of preferred) {
    const locale = supportedLocales.find((candidate) => language(candidate) === language(tag));
    if (locale) return locale;
  }
  return fallback;
}
