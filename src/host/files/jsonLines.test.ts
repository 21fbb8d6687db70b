/*
 * Checks on real files how `JsonLinesFile` makes room and how it goes on after a failed append.
 * Both tests share one folder but use different names in it, so neither sees the other's files.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { JsonLinesFile } from "./jsonLines.ts";

const folder = await mkdtemp(path.join(tmpdir(), "json-lines-"));

test("a full file makes room and is kept until the next one is full", async () => {
  const log = new JsonLinesFile(path.join(folder, "new", "log.jsonl"), 16);
  const texts = () => Promise.all([log.path, `${log.path}.1`].map((file) => readFile(file, "utf8")));
  // A line has 8 bytes: the third finds the file full, the fifth again.
  await Promise.all([1, 2, 3].map((n) => log.append({ n })));
  // The size is checked before each write: 8 bytes are below 16, but 16 are not, so the third line
  // first moves the other two to `.1`.
  expect(await texts()).toEqual(['{"n":3}\n', '{"n":1}\n{"n":2}\n']);
  await Promise.all([4, 5].map((n) => log.append({ n })));
  // The second move replaces the earlier `.1`, and records 1 and 2 are gone.
  expect(await texts()).toEqual(['{"n":5}\n', '{"n":3}\n{"n":4}\n']);
  expectMode(log.path, 0o600);
});

test("what cannot be written is lost alone", async () => {
  const blocked = path.join(folder, "blocked");
  await writeFile(blocked, "");
  const log = new JsonLinesFile(path.join(blocked, "log.jsonl"));
  await expect(log.append({ n: 1 })).rejects.toThrow();
  await rm(blocked);
  // The same object is used again: a rejected append must not block those queued after it.
  await log.append({ n: 2 });
  expect(await readFile(log.path, "utf8")).toBe('{"n":2}\n');
});
