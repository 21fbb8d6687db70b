import { mkdirSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { createTransactions } from "./transactions.ts";

/** More than there are distinct statements, so that each is prepared once. */
const STATEMENT_CACHE_SIZE = 5000;

export const databaseFile = (dataRoot: string) => path.join(dataRoot, "control-plane.sqlite");

/** Opens the database in a folder that only its owner may read, or in memory without a folder. */
export function openDatabase(dataRoot: string | undefined) {
  if (dataRoot !== undefined) mkdirSync(dataRoot, { recursive: true, mode: 0o700 });
  const file = dataRoot === undefined ? ":memory:" : databaseFile(dataRoot);
  // Another process may be writing, such as the invite command.
  const database = new DatabaseSync(file, { timeout: 5000 });
  try {
    database.exec("PRAGMA journal_mode = WAL");
    return { database, sql: database.createTagStore(STATEMENT_CACHE_SIZE), ...createTransactions(database) };
  } catch (failure) {
    database.close();
    throw failure;
  }
}
