import { formatNumber, pluralCategory } from "./intl.ts";
import type { Locale } from "./locales.ts";
import type { Message } from "./messages/define.ts";

export type MessageValues<Name extends string = string> = Readonly<Record<Name, string | number>>;

const COLUMNS = { "zh-CN": 0, "en-US": 1, "ja-JP": 2, "ko-KR": 3 } as const;

const ARGUMENT = /\{(\w+)(?:, plural,((?:\s*=?\w+ \{(?:[^{}]|\{\w+\})*\})+)\s*)?\}/g;
const PLURAL_BRANCH = /(=?\w+) \{((?:[^{}]|\{\w+\})*)\}/g;

function selectPlural(source: string, count: number, locale: Locale): string {
  const branches = new Map([...source.matchAll(PLURAL_BRANCH)].map(([, name, text]) => [name, text]));
  const text =
    branches.get(`=${count}`) ?? branches.get(pluralCategory(count, locale)) ?? branches.get("other");
  return (text ?? "").replaceAll("#", formatNumber(count, locale));
}

/** Fills placeholders and plurals in one pass, so braces inside a value are never interpreted. */
export function interpolate(text: string, locale: Locale, values?: MessageValues): string {
  if (!values) return text;
  return text.replace(ARGUMENT, (source, name: string, branches: string | undefined) => {
    const value = values[name];
    if (value === undefined) return source;
    if (branches === undefined) return String(value);
    return interpolate(selectPlural(branches, Number(value), locale), locale, values);
  });
}

/** Formats a message directly, for programs that keep their texts outside the catalogues. */
export const formatMessage = (message: Message, locale: Locale, values?: MessageValues): string =>
  interpolate(message[COLUMNS[locale]], locale, values);
