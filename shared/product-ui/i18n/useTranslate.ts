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
export const TimeZoneContext = createContext("");

const translators: Partial<Record<Locale, Translate>> = {};
const formatters: Record<string, Formatter> = {};

const translatorOf = (locale: Locale) => (translators[locale] ??= createTranslator(locale));
const formatterOf = (locale: Locale, timeZone: string) =>
  (formatters[`${locale} ${timeZone}`] ??= createFormatter(locale));

export const useLocale = (): Locale => use(LocaleContext);

/** The page's translator. Its identity changes only with the locale. */
export const useTranslate = (): Translate => translatorOf(useLocale());

/**
 * Dates, relative times, durations, numbers and sizes in the page's locale. Its identity changes also with the time
 * zone, so that what is on screen follows a journey.
 */
export const useFormat = (): Formatter => formatterOf(useLocale(), use(TimeZoneContext));
