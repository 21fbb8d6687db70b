/*
 * Damages one chosen page of a small SQLite file, runs the repair on it and checks both the
 * returned message and what is left in the folder. The page decides the outcome: a lost index
 * gives a full copy, a lost first page an empty start, and a lost table root an error.
 */
import { closeSync, mkdtempSync, openSync, readdirSync, rmSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import { repairDatabase } from "./repairDatabase.ts";

const PAGE = 4096;

/** A database with notes, where one page is overwritten: the root of what has this name, or the very first. */
function damagedDatabase(name?: string): string {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const file = path.join(folder, "data.sqlite");
  const database = new DatabaseSync(file);
  database.exec(`PRAGMA page_size = ${PAGE};
    CREATE TABLE notes (id TEXT PRIMARY KEY, text TEXT) STRICT;
    CREATE TABLE others (id INTEGER);
    CREATE TABLE log (id INTEGER PRIMARY KEY AUTOINCREMENT, twice AS (id * 2));
    INSERT INTO log (id) VALUES (1), (7); DELETE FROM log WHERE id = 7;
    CREATE VIRTUAL TABLE search USING fts5 (text); INSERT INTO search VALUES ('needle'); ANALYZE;
    INSERT INTO notes VALUES ('1', 'one'), ('2', 'two'); INSERT INTO others VALUES (1)`);
  // Without a matching name there is no row, and the fallback below picks page 1. Pages count from
  // 1, so root page 5 would start at byte (5 - 1) * 4096 = 16384.
  const root = database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = ?").get(name ?? "");
  database.close();
  const handle = openSync(file, "r+");
  writeSync(handle, Buffer.alloc(PAGE, 0xaa), 0, PAGE, (Number(root?.["rootpage"] ?? 1) - 1) * PAGE);
  closeSync(handle);
  return file;
}

function rowsIn(file: string, query: string): unknown[] {
  const database = new DatabaseSync(file);
  onTestFinished(() => database.close());
  return database.prepare(query).all();
}

test("a damaged database is replaced only where nothing is lost by it", () => {
  const mendable = damagedDatabase("sqlite_autoindex_notes_1");
  expect(repairDatabase(mendable)).toContain("Nothing was lost");
  expect(rowsIn(mendable, "SELECT text FROM notes WHERE id > ''")).toMatchObject([
    { text: "one" },
    { text: "two" },
  ]);
  expect(rowsIn(mendable, "SELECT text FROM search('needle')")).toMatchObject([{ text: "needle" }]);
  // The deleted id 7 survives only in the AUTOINCREMENT counter. The next id must be 8, so twice
  // is 16; a counter rebuilt from the remaining row 1 would give 2 and 4.
  expect(rowsIn(mendable, "INSERT INTO log DEFAULT VALUES RETURNING twice")).toMatchObject([{ twice: 16 }]);
  expect(repairDatabase(mendable)).toBeUndefined();

  const unreadable = damagedDatabase();
  expect(repairDatabase(unreadable)).toContain("it begins anew");
  // Only the file that was moved aside remains: no new database and no leftover copy.
  expect(readdirSync(path.dirname(unreadable))).toEqual([expect.stringContaining(".damaged-")]);

  // The rows of notes are gone but other tables can still be read, so the repair must refuse and
  // leave the original in place.
  const partly = damagedDatabase("notes");
  expect(() => repairDatabase(partly)).toThrow("is damaged");
  expect(readdirSync(path.dirname(partly))).toEqual(["data.sqlite"]);
});
