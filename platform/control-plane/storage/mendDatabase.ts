import { existsSync, renameSync, rmSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";

const CORRUPT = 11;
const NOT_A_DATABASE = 26;
const WAITING_MS = 5000;

/** What the action gives, or nothing where damage stands in its way. */
function unlessDamaged<Result>(action: () => Result): Result | undefined {
  try {
    return action();
  } catch (failure) {
    const { errcode = 0 } = failure as { errcode?: number };
    if ([CORRUPT, NOT_A_DATABASE].includes(errcode & 0xff)) return undefined;
    throw failure;
  }
}

/** All rows of all tables. The indexes are made anew, since most damage is in them. */
function copyWhole(from: string, to: string): boolean {
  rmSync(to, { force: true });
  const copy = new DatabaseSync(to, { enableForeignKeyConstraints: false, timeout: WAITING_MS });
  const done = unlessDamaged(() => {
    copy.prepare("ATTACH ? AS damaged").run(from);
    const schema = copy.prepare("SELECT type, name, sql FROM damaged.sqlite_schema WHERE sql NOT NULL").all();
    const { tables = [], others = [] } = Object.groupBy(schema, ({ type }) =>
      type === "table" ? "tables" : "others",
    );
    for (const { name, sql } of tables) {
      // Without the condition the indexes would be copied as they are.
      copy.exec(
        `${String(sql)}; INSERT INTO "${String(name)}" SELECT * FROM damaged."${String(name)}" NOT INDEXED WHERE 1`,
      );
    }
    for (const { sql } of others) copy.exec(String(sql));
    return true;
  });
  copy.close();
  return done ?? false;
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
 * Puts a damaged database aside, and in its place a copy with everything that was in it or, if nothing can be
 * read any more, none. Says what it did, and fails where only a part would be left.
 */
export function mendDatabase(file: string): string | undefined {
  if (!existsSync(file)) return undefined;
  const copy = `${file}.copy`;
  const database = new DatabaseSync(file, { timeout: WAITING_MS });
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
