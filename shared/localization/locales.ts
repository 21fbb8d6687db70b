export const supportedLocales = ["en-US", "zh-CN", "ja-JP", "ko-KR"] as const;

export type Locale = (typeof supportedLocales)[number];

export const defaultLocale: Locale = "zh-CN";

export function isSupportedLocale(value: unknown): value is Locale {
  return supportedLocales.includes(value as Locale);
}
