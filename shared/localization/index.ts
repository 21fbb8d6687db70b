export { defaultLocale, isSupportedLocale, supportedLocales, type Locale } from "./locales.ts";
export type { MessageKey } from "./messages/index.ts";
export { createTranslator, type Translate } from "./translator.ts";
