import { mkdirSync } from "node:fs";
import path from "node:path";
import { prepareOnce } from "@corvane/node/statements.ts";
import { connectDatabase } from "./connectDatabase.ts";
import { createTransactions } from "./transactions.ts";

export const databaseFile = (dataRoot: string) => path.join(dataRoot, "control-plane.sqlite");

/** Opens the database in a folder that only its owner may read, or in memory without a folder. */
export function openDatabase(dataRoot: string | undefined) {
  if (dataRoot !== undefined) mkdirSync(dataRoot, { recursive: true, mode: 0o700 });
  const file = dataRoot === undefined ? ":memory:" : databaseFile(dataRoot);
  const database = connectDatabase(file);
  try {
    database.exec("PRAGMA journal_mode = WAL");
    return { database, sql: prepareOnce(database), ...createTransactions(database) };
  } catch (failure) {
    database.close();
    throw failure;
  }
}
