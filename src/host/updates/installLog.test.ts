/*
 * Checks how the attempt id is read from a command line and how the install log writes its lines.
 * The log is exercised on real files in a temporary folder, once where writing is impossible and
 * once where the folder has yet to be created.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { DesktopUpdateInstallLog, readDesktopUpdateAttemptId } from "./installLog.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

/**
 * Mixed case on purpose: both cases have to be accepted, and the id comes back as it was written.
 */
const id = "0F8FAD5B-d9cb-469f-a165-70867728950e";

test("only the first attempt argument counts, and only with a UUID", () => {
  const argument = `--corvane-update-attempt=${id}`;
  expect(readDesktopUpdateAttemptId(["corvane", argument, "--corvane-update-attempt=x"])).toBe(id);
  expect(readDesktopUpdateAttemptId(["--corvane-update-attempt=x", argument])).toBeUndefined();
  expect(readDesktopUpdateAttemptId([])).toBeUndefined();
});

test("a line that cannot be written is lost alone", async () => {
  const folder = await temporaryFolder();
  // A plain file where a folder is needed makes the write fail whatever the user's permissions
  // are.
  const blocked = path.join(folder, "blocked");
  await writeFile(blocked, "");
  const broken = new DesktopUpdateInstallLog(path.join(blocked, "log.jsonl"));
  await expect(broken.appendLifecycle(id, "launch-started", "1.0.0")).rejects.toThrow();

  const file = path.join(folder, "updates", "log.jsonl");
  const log = new DesktopUpdateInstallLog(file);
  // Both writes are under way at once, yet the lines have to stay whole and in the order of the
  // calls.
  await Promise.all([
    log.appendLifecycle(id, "launch-started", "1.0.0"),
    log.appendLifecycle(id, "main-window-visible", "1.0.0"),
  ]);
  const lines = (await readFile(file, "utf8"))
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(lines.map(({ step }) => step)).toEqual(["launch-started", "main-window-visible"]);
  expect(Object.keys(lines[0])).toEqual([
    "schemaVersion",
    "timestamp",
    "stage",
    "step",
    "attemptId",
    "currentVersion",
    "pid",
  ]);
  expectMode(file, 0o600);
});
