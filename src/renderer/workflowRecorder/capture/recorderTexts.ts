import { createTranslator, type Locale, type Translate } from "@corvane/localization";

export interface RecorderTexts {
  readonly recorderText: Translate;
  /** A number as the user's language writes it. */
  readonly recorderNumber: (value: number) => string;
}

/** The recording's own words, which are stored with it. The language's messages have been loaded by the page. */
export function recorderTexts(locale: Locale): RecorderTexts {
  const format = new Intl.NumberFormat(locale);
  return { recorderText: createTranslator(locale), recorderNumber: (value) => format.format(value) };
}
