/**
 * Messages by locale, as tests and programs that run from source see them. The build replaces this module
 * (`scripts/messageTables.ts`), so that a bundle reads only the locale in use.
 */
import type { Locale } from "./locales.ts";
import { formatMessage } from "./messageFormat.ts";
import type { Message } from "./messages/define.ts";
import * as catalogues from "./messages/index.ts";

export type MessageTable = Readonly<Record<string, string>>;

const tables: Partial<Record<Locale, MessageTable>> = {};

/** In a page this is another locale's table until `loadMessages` has resolved. */
export function messageTable(locale: Locale): MessageTable {
  return (tables[locale] ??= Object.fromEntries(
    Object.values<Readonly<Record<string, Message>>>(catalogues)
      .flatMap((catalogue) => Object.entries(catalogue))
      .map(([key, message]) => [key, formatMessage(message, locale)]),
  ));
}

/** Only pages have to wait for messages; everywhere else they are read on first use. */
export const loadMessages: (locale: Locale) => Promise<void> = async () => undefined;

export const areMessagesLoaded: (locale: Locale) => boolean = () => true;
