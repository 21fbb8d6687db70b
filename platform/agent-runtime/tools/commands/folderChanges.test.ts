import fs from "node:fs";
import { mkdir, readdir, rename, rm, utimes, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/runtime.ts";
import { watchFolder } from "./folderChanges.ts";

async function setUp(files: readonly string[]) {
  const root = await temporaryFolder();
  const at = (name: string) => path.join(root, name);
  const write = async (name: string, content = name) => {
    await mkdir(path.dirname(at(name)), { recursive: true });
    await writeFile(at(name), content);
  };
  await Promise.all(files.map((file) => write(file)));
  const changes = new Map<string, "created" | "modified">();
  const listedFiles = new Map<string, boolean>();
  /** How many changed files weren't listed, each time that this has changed. */
  const counts: number[] = [];
  /** What is reported of a command that does this. */
  const track = async (command: () => Promise<unknown>) => {
    const { report } = await watchFolder(root);
    await command();
    const { files: reported, unlisted } = await report({ changes, listedFiles });
    if (unlisted !== undefined) counts.push(unlisted);
    return reported.map((entry) =>
      valueAt(entry, "op") === "remove"
        ? "forgotten"
        : `${String(valueAt(entry, "change"))} ${String(valueAt(entry, "path"))}`,
    );
  };
  return { root, at, write, track, counts };
}

test("in a large folder, what a command makes is named before all that it moves", async () => {
  const photos = Array.from({ length: 3_000 }, (_, index) => `photos/${index}.jpg`);
  const { at, write, track, counts } = await setUp(photos);
  // A busy computer mustn't run out of time for the look at so many.
  vi.spyOn(Date, "now").mockReturnValue(Date.now());
  onTestFinished(() => void vi.restoreAllMocks());
  const reported = await track(async () => {
    await rename(at("photos"), at("2026"));
    await write("2026/report.md");
  });
  expect(reported[0]).toBe("generated 2026/report.md");
  expect(reported.filter((entry) => /^moved 2026\/\d+\.jpg$/.test(entry))).toHaveLength(999);
  expect(reported.filter((entry) => /^(?:generated|deleted)/.test(entry))).toHaveLength(1);
  await track(() => write("2026/notes.md"));
  await track(() => rename(at("2026"), at("2027")));
  // Each counts once, whatever else is done with it.
  expect(counts).toEqual([2_001, 2_002]);
});

test("on a slow drive, a command waits for a look at some files, and what it makes is known all the same", async () => {
  const { root, write, track } = await setUp(Array.from({ length: 1_000 }, (_, index) => `${index}.pdf`));
  const { lstat } = fs.promises;
  let [now, looks] = [Date.now(), 0];
  vi.spyOn(Date, "now").mockImplementation(() => now);
  vi.spyOn(fs.promises, "lstat").mockImplementation((file) => {
    now += 10;
    looks += 1;
    return lstat(file);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  expect(await track(() => write("new.pdf"))).toEqual(["generated new.pdf"]);
  expect(looks).toBeLessThan(400);
  expect((await watchFolder(root)).files).toHaveLength(1_001);
});

test("what an answer has made itself is new under any name, and forgotten when it is gone", async () => {
  const { at, write, track } = await setUp(["old.md"]);
  expect(await track(() => Promise.all([write("draft.md"), write("script.py")]))).toEqual([
    "generated draft.md",
    "generated script.py",
  ]);
  const tidyUp = async () => {
    await rename(at("draft.md"), at("report.md"));
    await rm(at("script.py"));
    await rm(at("old.md"));
  };
  expect(await track(tidyUp)).toEqual(["generated report.md", "deleted old.md", "forgotten", "forgotten"]);
});

test("changes between two commands belong to neither, though a folder is listed only when it has changed", async () => {
  const { root, write, track } = await setUp(["a/1", "b/1"]);
  const settle = async () => {
    for (const name of ["", ...(await readdir(root))]) await utimes(path.join(root, name), 1, 1);
  };
  await settle();
  expect(await track(() => write("a/1", "changed"))).toEqual(["unknown a/1"]);
  await write("a/2");
  await write("b/1", "changed");
  expect(await track(() => write("b/2"))).toEqual(["generated b/2"]);
  await settle();
  expect(await track(() => write("a/3"))).toEqual(["generated a/3"]);
});
