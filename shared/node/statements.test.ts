/*
 * Checks on a real database file that statements prepared through `prepareOnce` don't keep it open
 * after `close`.
 */
import { readdirSync, readlinkSync, unlinkSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../src/host/testing/temporaryFolder.ts";
import { prepareOnce } from "./statements.ts";

const openFiles = () =>
  readdirSync("/proc/self/fd").flatMap((id) => {
    try {
      return readlinkSync(`/proc/self/fd/${id}`);
    } catch {
      // The descriptor that read the folder is itself in the listing but closed by now, so its
      // link can't be read.
      return [];
    }
  });

test("a closed database holds its file no longer, whatever was asked of it", async () => {
  const file = path.join(await temporaryFolder(), "a.sqlite3");
  const database = new DatabaseSync(file);
  const sql = prepareOnce(database);
  // Both calls have the text `SELECT ? AS text`, so the second reuses the first's statement with
  // another value.
  const read = (text: string) => sql.get`SELECT ${text} AS text`;
  expect([read("a"), read("b")]).toEqual([{ text: "a" }, { text: "b" }]);
  database.close();
  if (process.platform === "linux") expect(openFiles()).not.toContain(file);
  // Windows refuses this for open files.
  unlinkSync(file);
});
