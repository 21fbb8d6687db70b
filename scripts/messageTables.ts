/**
 * Build plugins that replace `shared/localization/messageTables.ts`. The catalogues are split into one table
 * for each locale, and a bundle reads a table only when that locale is used.
 */
import type { Plugin as RolldownPlugin } from "rolldown";
import type { Plugin as VitePlugin } from "vite";
import { supportedLocales, type Locale } from "../shared/localization/locales.ts";
import { messageTable } from "../shared/localization/messageTables.ts";

const TABLES_MODULE = /shared[\\/]localization[\\/]messageTables\.ts$/;
const TABLE_ID = /^\0?messages\.(\w\w-\w\w)$/;

const tableJson = (locale: Locale) => JSON.stringify(messageTable(locale));

const nodeModule = `
import { readFileSync } from "node:fs";
const tables = {};
export const messageTable = (locale) =>
  (tables[locale] ??= JSON.parse(readFileSync(new URL(\`./messages.\${locale}.json\`, import.meta.url), "utf8")));
export const loadMessages = async () => undefined;
export const areMessagesLoaded = () => true;
`;

const pageModule = `
const loaders = { ${supportedLocales.map((locale) => `"${locale}": () => import("messages.${locale}")`).join(", ")} };
const tables = {};
let latest = {};
export const messageTable = (locale) => tables[locale] ?? latest;
export const loadMessages = async (locale) => void (latest = tables[locale] ??= (await loaders[locale]()).default);
export const areMessagesLoaded = (locale) => locale in tables;
`;

/** Programs get the tables as JSON files beside their code. */
export const nodeMessageTables: RolldownPlugin = {
  name: "message-tables",
  load: { filter: { id: TABLES_MODULE }, handler: () => nodeModule },
  generateBundle(_options, bundle) {
    const translates = Object.values(bundle).some(
      (file) => file.type === "chunk" && file.moduleIds.some((id) => TABLES_MODULE.test(id)),
    );
    if (!translates) return;
    for (const locale of supportedLocales) {
      this.emitFile({ type: "asset", fileName: `messages.${locale}.json`, source: tableJson(locale) });
    }
  },
};

/** Pages get one chunk for each locale. */
export const pageMessageTables: VitePlugin = {
  name: "message-tables",
  enforce: "pre",
  resolveId: { filter: { id: TABLE_ID }, handler: (id) => `\0${id}` },
  load: {
    filter: { id: [TABLES_MODULE, TABLE_ID] },
    handler(id) {
      const locale = TABLE_ID.exec(id)?.[1] as Locale | undefined;
      // Engines parse JSON about twice as fast as an object literal.
      return locale ? `export default JSON.parse(${JSON.stringify(tableJson(locale))});` : pageModule;
    },
  },
};
