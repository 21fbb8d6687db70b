import { existsSync, renameSync, rmSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";

const CORRUPT = 11;
const NOT_A_DATABASE = 26;
const BUSY_TIMEOUT_MS = 5000;

/** The action's result, or undefined if it fails on corruption. */
function unlessDamaged<Result>(action: () => Result): Result | undefined {
  try {
    return action();
  } catch (failure) {
    const { errcode = 0 } = failure as { errcode?: number };
    if ([CORRUPT, NOT_A_DATABASE].includes(errcode & 0xff)) return undefined;
    throw failure;
  }
}

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;

function copyTables(copy: DatabaseSync): void {
  const tables = copy
    .prepare(`SELECT name, list.type, sql FROM pragma_table_list AS list
    JOIN damaged.sqlite_schema USING (name) WHERE schema = 'damaged' AND list.type <> 'view'`)
    .all();
  // SQLite creates its own tables, and a virtual table its shadow tables.
  const isInternal = (name: unknown) => String(name).startsWith("sqlite_");
  for (const { name, type, sql } of tables) {
    if (type !== "shadow" && !isInternal(name)) copy.exec(String(sql));
  }
  // A virtual table's data is in its shadow tables. The AUTOINCREMENT counters go last, since inserts move
  // them.
  const stored = tables.filter(({ name, type }) => type !== "virtual" && !isInternal(name));
  for (const { name } of [...stored, ...tables.filter((table) => table["name"] === "sqlite_sequence")]) {
    // Generated columns can't be written.
    const columns = copy.prepare("SELECT name FROM pragma_table_info(?, 'damaged')").all(String(name));
    const list = columns.map((column) => quoted(column["name"])).join(", ");
    copy.exec(`DELETE FROM main.${quoted(name)};
      INSERT INTO main.${quoted(name)} (${list}) SELECT ${list} FROM damaged.${quoted(name)} NOT INDEXED`);
  }
}

/** Copies all rows of all tables. Indexes are rebuilt, since most damage is in them. */
function copyWhole(from: string, to: string): boolean {
  rmSync(to, { force: true });
  // Defensive mode forbids writing to shadow tables.
  const copy = new DatabaseSync(to, {
    enableForeignKeyConstraints: false,
    defensive: false,
    timeout: BUSY_TIMEOUT_MS,
  });
  try {
    return (
      unlessDamaged(() => {
        copy.prepare("ATTACH ? AS damaged").run(from);
        copyTables(copy);
        const others = copy.prepare(
          "SELECT sql FROM damaged.sqlite_schema WHERE sql NOT NULL AND type <> 'table'",
        );
        for (const { sql } of others.all()) copy.exec(String(sql));
        return true;
      }) ?? false
    );
  } finally {
    copy.close();
  }
}

function holdsAnything(database: DatabaseSync): boolean {
  const tables = unlessDamaged(() =>
    database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all(),
  );
  return (tables ?? []).some(({ name }) =>
    unlessDamaged(() => database.prepare(`SELECT 1 FROM "${String(name)}" NOT INDEXED`).get()),
  );
}

/**
 * Moves a corrupt database aside and replaces it with a complete copy or, if nothing is readable, with none.
 * Reports what it did, and fails if only a part could be recovered.
 */
export function repairDatabase(file: string): string | undefined {
  if (!existsSync(file)) return undefined;
  const copy = `${file}.copy`;
  const database = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS });
  let isWhole: boolean;
  try {
    const check = unlessDamaged(() => database.prepare("PRAGMA quick_check(1)").get());
    if (check?.["quick_check"] === "ok") return undefined;
    isWhole = copyWhole(file, copy);
    if (!isWhole) rmSync(copy, { force: true });
    if (!isWhole && holdsAnything(database)) {
      throw new Error(`${file} is damaged. Bring it back from a backup, or move it away to begin anew.`);
    }
  } finally {
    database.close();
  }
  const aside = `${file}.damaged-${Date.now()}`;
  for (const part of ["", "-wal", "-shm"]) {
    if (existsSync(file + part)) renameSync(file + part, aside + part);
  }
  if (isWhole) renameSync(copy, file);
  const outcome = isWhole ? "Nothing was lost" : "Nothing in it could be read, so it begins anew";
  return `The local control plane's data was damaged. ${outcome}. The damaged file is now ${aside}.`;
}
