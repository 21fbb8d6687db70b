import type { Locale } from "./locales.ts";
import { interpolate, type MessageValues } from "./messageFormat.ts";
import type * as catalogues from "./messages/index.ts";
import { messageTable } from "./messageTables.ts";

type Catalogues = typeof catalogues;

export type MessageKey = { [Name in keyof Catalogues]: keyof Catalogues[Name] }[keyof Catalogues];

type PlaceholderName<Text> = Text extends `${infer Name}, plural${string}`
  ? Name
  : Text extends "" | `${string}${" " | "#" | '"' | "{"}${string}`
    ? never
    : Text;

type PlaceholdersIn<Text> = Text extends `${string}{${infer Inner}}${infer Rest}`
  ? PlaceholderName<Inner> | PlaceholdersIn<Rest>
  : never;

type Entries<Catalogue> = {
  [Key in keyof Catalogue]: Catalogue[Key] extends readonly [infer Chinese, ...unknown[]]
    ? [PlaceholdersIn<Chinese>] extends [never]
      ? never
      : { key: Key; names: PlaceholdersIn<Chinese> }
    : never;
}[keyof Catalogue];

// One flat table, built once, of only the keys with placeholders: looking keys up in the catalogues
// themselves makes the type check quadratic in their number.
type PlaceholderTable = {
  [
    Entry in { [Name in keyof Catalogues]: Entries<Catalogues[Name]> }[keyof Catalogues] as Entry["key"]
  ]: Entry["names"];
};

// An interface keeps its members; `keyof` a remapped type is recomputed on every use.
interface Placeholders extends PlaceholderTable {}

/** A key that is known only at run time requires no values. */
type PlaceholdersOf<Key> = MessageKey extends Key
  ? never
  : Key extends keyof Placeholders
    ? Placeholders[Key] & string
    : never;

/** Returns a message's text. A message with placeholders does not compile without their values. */
export type Translate = <Key extends MessageKey>(
  key: Key,
  ...values: [PlaceholdersOf<Key>] extends [never] ? [MessageValues?] : [MessageValues<PlaceholdersOf<Key>>]
) => string;

/** For keys that are built from data, such as a status or an error code from a newer server. */
export const isMessageKey = (key: string, locale: Locale): key is MessageKey =>
  Object.hasOwn(messageTable(locale), key);

/** The translator of one locale. An unknown key, as from an older peer, shows as itself. */
export function createTranslator(locale: Locale): Translate {
  return (key: string, values?: MessageValues) => {
    const text = messageTable(locale)[key];
    return typeof text === "string" ? interpolate(text, locale, values) : key;
  };
}

export { formatMessage } from "./messageFormat.ts";
