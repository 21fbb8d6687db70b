import { formatNumber, pluralCategory } from "./intl.ts";
import type { Locale } from "./locales.ts";
import type { Message } from "./messages/define.ts";
import { inWrittenOrder } from "./writtenOrder.ts";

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

export const KOREAN_PARTICLE = /\{(\w+)\}(["'”’)]*)(?:(을|이|은|과)\((를|가|는|와)\)|\((으|이)\))/g;

/**
 * "{name}을(를)" becomes "{name}을" or "{name}를", whichever fits the value's last sound. After Latin letters,
 * whose sound their spelling does not tell, both stay.
 */
function fitParticles(text: string, values: MessageValues): string {
  return text.replace(
    KOREAN_PARTICLE,
    (source, name: string, closing: string, closed?: string, open = "", filler = "") => {
      const last =
        String(values[name] ?? "")
          .replace(/[\s\p{P}]+$/u, "")
          .at(-1) ?? "";
      const isHangul = last >= "가" && last <= "힣";
      if (!isHangul && !/\d/.test(last)) return source;
      // The final consonant is the low part of a syllable's code; digits are read 영, 일, 이, 삼 and so on.
      const final = isHangul
        ? (last.charCodeAt(0) - 0xac00) % 28
        : ([21, 8, 0, 16, 0, 0, 1, 8, 8, 0][+last] ?? 0);
      const particle = final === 0 || (filler === "으" && final === 8) ? open : (closed ?? filler);
      return `{${name}}${closing}${particle}`;
    },
  );
}

/**
 * Fills placeholders and plurals in one pass, so braces inside a value are never interpreted. No value turns
 * around the text that follows it.
 */
export function interpolate(text: string, locale: Locale, values?: MessageValues): string {
  if (!values) return text;
  const fitting = locale === "ko-KR" ? fitParticles(text, values) : text;
  return fitting.replace(ARGUMENT, (source, name: string, branches: string | undefined) => {
    const value = values[name];
    if (value === undefined) return source;
    if (branches === undefined) return inWrittenOrder(String(value));
    return interpolate(selectPlural(branches, Number(value), locale), locale, values);
  });
}

/** Formats a message directly, for programs that keep their texts outside the catalogues. */
export const formatMessage = (message: Message, locale: Locale, values?: MessageValues): string =>
  interpolate(message[COLUMNS[locale]], locale, values);
