/*
 * Tests the reader against a real file, since a database in memory would never reach its thread.
 * Each test opens the database twice, once for writing in this thread and once through the reader,
 * and compares what both see.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ControlPlane } from "../module.ts";
import { openDatabase } from "./database.ts";
import { DatabaseReader } from "./databaseReader.ts";
import { allRows, fragment } from "./fragments.ts";

function open() {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-"));
  const opened = openDatabase(folder);
  const reader = new DatabaseReader(opened as unknown as ControlPlane);
  onTestFinished(async () => {
    // The thread has the file open as well, so it ends before the database is closed and the
    // folder removed.
    await reader.stop();
    opened.database.close();
    rmSync(folder, { recursive: true });
  });
  // The reader starts its thread with the first query, so this table exists by then.
  opened.database.exec("CREATE TABLE notes (title TEXT)");
  return { opened, reader };
}

test("reads in a thread what has been committed, and survives a faulty query", async () => {
  const { opened, reader } = open();
  const find = (title: string) => reader.all(fragment`SELECT title FROM notes WHERE title = ${title}`);
  expect(await find("one")).toEqual([]);
  opened.sql.run`INSERT INTO notes VALUES (${"one"})`;
  expect(await find("one")).toEqual([{ title: "one" }]);
  // The thread answers a failed query with its message, so the same thread can take the next one.
  await expect(reader.all(fragment`SELECT missing FROM notes`)).rejects.toThrow("no such column");
  // The thread's connection is opened read-only, so SQLite itself refuses the write.
  await expect(reader.all(fragment`DELETE FROM notes`)).rejects.toThrow("readonly");
  expect(await find("one")).toHaveLength(1);
});

test("on both connections, searches ignore the case of every alphabet", async () => {
  const { opened, reader } = open();
  opened.sql.run`INSERT INTO notes VALUES (${"Übersicht École Договор 12"})`;
  const search = fragment`SELECT count(*) AS found FROM notes WHERE lower(title) = ${"übersicht école договор 12"}`;
  expect([allRows({ sql: opened.sql } as ControlPlane, search), await reader.all(search)]).toEqual([
    [{ found: 1 }],
    [{ found: 1 }],
  ]);
});
