import type { Locale } from "./locales.ts";
import { messages, type MessageKey } from "./messages/index.ts";

export type Translate = (key: MessageKey, parameters?: Readonly<Record<string, string | number>>) => string;

const position: Readonly<Record<Locale, 0 | 1 | 2 | 3>> = { "zh-CN": 0, "en-US": 1, "ja-JP": 2, "ko-KR": 3 };

/** The translator of one locale. A key that no catalogue has, as from an older peer, shows as itself. */
export function createTranslator(locale: Locale): Translate {
  return (key, parameters) => {
    const text: string = messages[key]?.[position[locale]] ?? key;
    if (!parameters) return text;
    return text.replace(/\{(\w+)\}/g, (mark, name: string) => String(parameters[name] ?? mark));
  };
}
