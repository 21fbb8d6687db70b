import { mkdirSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { ControlPlaneModule } from "./module.ts";

/** More than there are different ones, so that each is prepared once. */
const STATEMENTS = 5000;

/** All or nothing, and a part of the one around it if there is one. */
const transactionOf =
  (database: DatabaseSync) =>
  <Result>(action: () => Result): Result => {
    if (database.isTransaction) return action();
    database.exec("BEGIN IMMEDIATE");
    try {
      const result = action();
      database.exec("COMMIT");
      return result;
    } catch (failure) {
      if (database.isTransaction) database.exec("ROLLBACK");
      throw failure;
    }
  };

function migrate(database: DatabaseSync, modules: readonly ControlPlaneModule[]): void {
  database.exec(
    "CREATE TABLE IF NOT EXISTS modules (name TEXT PRIMARY KEY, migrations INTEGER NOT NULL) STRICT",
  );
  const done = database.prepare("SELECT migrations FROM modules WHERE name = ?");
  const record = database.prepare("INSERT OR REPLACE INTO modules (name, migrations) VALUES (?, ?)");
  const transaction = transactionOf(database);
  for (const { name, migrations } of modules) {
    const count = Number(done.get(name)?.["migrations"] ?? 0);
    // A newer release has changed the tables in ways that this one can't know.
    if (count > migrations.length) throw new Error("A newer version of Corvane has written it.");
    if (count === migrations.length) continue;
    transaction(() => {
      for (const migration of migrations.slice(count)) database.exec(migration);
      record.run(name, migrations.length);
    });
  }
}

export const databaseFile = (dataRoot: string) => path.join(dataRoot, "control-plane.sqlite");

/** In a folder that only its owner may read, or in memory without one. */
export function openDatabase(dataRoot: string | undefined, modules: readonly ControlPlaneModule[]) {
  if (dataRoot !== undefined) mkdirSync(dataRoot, { recursive: true, mode: 0o700 });
  const file = dataRoot === undefined ? ":memory:" : databaseFile(dataRoot);
  // Another program may be writing, such as the command that invites somebody.
  const database = new DatabaseSync(file, { timeout: 5000 });
  try {
    database.exec("PRAGMA journal_mode = WAL");
    migrate(database, modules);
    return { database, sql: database.createTagStore(STATEMENTS), transaction: transactionOf(database) };
  } catch (failure) {
    database.close();
    throw failure;
  }
}
