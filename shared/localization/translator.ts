import type { Locale } from "./locales.ts";
import type { Message } from "./messages/define.ts";
import { messages, type MessageKey } from "./messages/index.ts";

type Parameters<Name extends string = string> = Readonly<Record<Name, string | number>>;

type PlaceholderIn<Text> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PlaceholderIn<Rest>
  : never;

/** What the message needs; a key that is known only at run time asks for nothing. */
type Placeholder<Key extends MessageKey> = MessageKey extends Key
  ? never
  : PlaceholderIn<(typeof messages)[Key][0]>;

/** Gives a message's text. A message with placeholders does not compile without their values. */
export type Translate = <Key extends MessageKey>(
  key: Key,
  ...parameters: [Placeholder<Key>] extends [never] ? [Parameters?] : [Parameters<Placeholder<Key>>]
) => string;

const position: Readonly<Record<Locale, 0 | 1 | 2 | 3>> = { "zh-CN": 0, "en-US": 1, "ja-JP": 2, "ko-KR": 3 };

/** A message's text in one locale, with what belongs into its placeholders. */
export function formatMessage(message: Message, locale: Locale, parameters?: Parameters): string {
  const text = message[position[locale]];
  if (!parameters) return text;
  return text.replace(/\{(\w+)\}/g, (mark, name: string) => String(parameters[name] ?? mark));
}

/** The translator of one locale. A key that no catalogue has, as from an older peer, shows as itself. */
export function createTranslator(locale: Locale): Translate {
  return (key: MessageKey, parameters?: Parameters) => {
    const message: Message | undefined = messages[key];
    return message ? formatMessage(message, locale, parameters) : key;
  };
}
