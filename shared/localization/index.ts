export { defaultLocale, isSupportedLocale, matchLocale, supportedLocales, type Locale } from "./locales.ts";
export type { MessageKey } from "./messages/index.ts";
export {
  hasPinyinIndex,
  initialsNeeded,
  nameMatchesQuery,
  PINYIN_INITIALS,
  toInitialCode,
  toNameSearchKey,
} from "./nameSearch.ts";
export { createTranslator, type Translate } from "./translator.ts";
