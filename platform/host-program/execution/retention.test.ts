/*
 * Writes execution folders with different use notes under one temporary root, then runs the real
 * cleanup with a clock set some days ahead. The checks share that root, so each starts from what
 * the one before it left, and the days have to rise.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { noteFolderUse, removeFinishedFolders } from "./retention.ts";

const DAY_MS = 24 * 60 * 60_000;

test("folders of executions go when nothing needs them any more, and nothing else does", async () => {
  const root = await temporaryFolder();
  const generation = async (
    use?: "finished" | "working" | "undelivered",
    attempt = randomUUID(),
    token = 1,
  ) => {
    const folder = path.join(root, attempt, String(token));
    await mkdir(path.join(folder, "workspace"), { recursive: true });
    await writeFile(path.join(folder, "workspace", "report.md"), "Done");
    if (use) await noteFolderUse(folder, use);
    return attempt;
  };
  const finished = await generation("finished");
  const waiting = await generation("working");
  const undelivered = await generation("undelivered");
  // Without a note, a folder is kept for 60 days like a working one, counted from its own
  // modification time.
  const older = await generation();
  await generation("finished", waiting, 2);
  await mkdir(path.join(root, "own folder", "1"), { recursive: true });
  const left = async (days: number) => {
    await removeFinishedFolders(root, Date.now() + days * DAY_MS);
    return (await readdir(root)).toSorted();
  };

  expect(await left(6)).toEqual([finished, waiting, undelivered, older, "own folder"].toSorted());
  expect(await left(8)).toEqual([waiting, undelivered, older, "own folder"].toSorted());
  // Generation 2 was finished and is past its 7 days. Generation 1 is still working and keeps the
  // attempt's folder from being removed.
  expect(await readdir(path.join(root, waiting))).toEqual(["1"]);
  expect(await left(61)).toEqual([undelivered, "own folder"].toSorted());
});
