import { constants, DatabaseSync } from "node:sqlite";
import { text } from "../../tools/input.ts";
import { servedTool } from "./servedTool.ts";

const MAX_ROWS = 500;

function open(readOnly: boolean): DatabaseSync {
  const file = process.env.DATABASE_PATH;
  if (!file) throw new Error("The connector names no database.");
  const database = new DatabaseSync(file, { readOnly, readBigInts: true, timeout: 5_000 });
  // ATTACH and VACUUM INTO would reach other files.
  database.setAuthorizer((action) =>
    action === constants.SQLITE_ATTACH ? constants.SQLITE_DENY : constants.SQLITE_OK,
  );
  return database;
}

function plain(_key: string, value: unknown): unknown {
  if (typeof value === "bigint") return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  return value instanceof Uint8Array ? `[${value.length} bytes]` : value;
}

function select(sql: string): string {
  using database = open(true);
  const rows = [];
  for (const row of database.prepare(sql).iterate()) if (rows.push(row) > MAX_ROWS) break;
  // In front, since a long result loses its end.
  return JSON.stringify({ hasMore: rows.length > MAX_ROWS, rows: rows.slice(0, MAX_ROWS) }, plain);
}

export const sqliteTools = [
  servedTool({
    name: "list_tables",
    description: "Lists the tables and views with their definitions.",
    fields: {},
    run: () => select("SELECT name, sql FROM sqlite_schema WHERE type IN ('table', 'view') ORDER BY name"),
  }),
  servedTool({
    name: "query",
    description: `Runs one statement that only reads, and returns at most ${MAX_ROWS} rows.`,
    fields: { sql: text("The statement.") },
    run: ({ sql }) => select(sql),
  }),
  servedTool({
    name: "execute",
    description: "Runs statements that change the database, all or none of them.",
    writes: true,
    fields: { sql: text("The statements.") },
    run({ sql }) {
      // Closing the database rolls back what a failure left open.
      using database = open(false);
      database.exec("BEGIN");
      database.exec(sql);
      if (database.isTransaction) database.exec("COMMIT");
      return JSON.stringify(database.prepare("SELECT total_changes() AS changedRows").get(), plain);
    },
  }),
];
