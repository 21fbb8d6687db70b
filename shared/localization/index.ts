export { createFormatter, plainNumber, timeZoneLabel, type DateInput, type Formatter } from "./intl.ts";
export { defaultLocale, isSupportedLocale, matchLocale, supportedLocales, type Locale } from "./locales.ts";
export { areMessagesLoaded, loadMessages } from "./messageTables.ts";
export {
  hasPinyinIndex,
  initialsNeeded,
  nameMatchesQuery,
  nameMatchRank,
  PINYIN_INITIALS,
  toInitialCode,
  toNameSearchKey,
  wordsOfQuery,
} from "./nameSearch.ts";
export { createTranslator, isMessageKey, type MessageKey, type Translate } from "./translator.ts";
