import { holdsWords, withoutAccents } from "@corvane/localization/nameSearch.ts";
import { DatabaseSync, type DatabaseSyncOptions } from "node:sqlite";

/** Every connection searches alike: SQLite's own `lower` knows only the letters of English. */
export function connectDatabase(file: string, options: DatabaseSyncOptions = {}): DatabaseSync {
  // Another process may be writing, such as the invite command.
  const database = new DatabaseSync(file, { timeout: 5000, ...options });
  database.function("lower", { deterministic: true }, (text) =>
    text === null ? null : String(text).toLowerCase(),
  );
  database.function("holds_words", { deterministic: true }, (text, query) =>
    Number(holdsWords(String(text ?? ""), String(query))),
  );
  database.function("without_accents", { deterministic: true }, (text) => withoutAccents(String(text)));
  database.function("composed", { deterministic: true }, (text) => String(text).normalize("NFC"));
  return database;
}
