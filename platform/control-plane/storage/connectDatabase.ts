import { DatabaseSync, type DatabaseSyncOptions } from "node:sqlite";

/** Every connection searches alike: SQLite's own `lower` knows only the letters of English. */
export function connectDatabase(file: string, options: DatabaseSyncOptions = {}): DatabaseSync {
  // Another process may be writing, such as the invite command.
  const database = new DatabaseSync(file, { timeout: 5000, ...options });
  database.function("lower", { deterministic: true }, (text) =>
    text === null ? null : String(text).toLowerCase(),
  );
  return database;
}
