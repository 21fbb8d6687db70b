import {
  createFormatter,
  createTranslator,
  defaultLocale,
  type Formatter,
  type Locale,
  type Translate,
} from "@corvane/localization";
import { createContext, use } from "react";

export const LocaleContext = createContext<Locale>(defaultLocale);

const translators: Partial<Record<Locale, Translate>> = {};
const formatters: Partial<Record<Locale, Formatter>> = {};

const translatorOf = (locale: Locale) => (translators[locale] ??= createTranslator(locale));
const formatterOf = (locale: Locale) => (formatters[locale] ??= createFormatter(locale));

export const useLocale = (): Locale => use(LocaleContext);

/** The page's translator. Its identity changes only with the locale. */
export const useTranslate = (): Translate => translatorOf(useLocale());

/** Dates, relative times, durations, numbers and sizes in the page's locale. */
export const useFormat = (): Formatter => formatterOf(useLocale());
