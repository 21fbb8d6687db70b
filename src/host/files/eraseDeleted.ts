import type { DatabaseSync } from "node:sqlite";

/** SQLite leaves what deleted rows held in free pages and in the write-ahead log, until both are written anew. */
export const eraseDeleted = (database: DatabaseSync): void =>
  database.exec("VACUUM; PRAGMA wal_checkpoint(TRUNCATE)");
