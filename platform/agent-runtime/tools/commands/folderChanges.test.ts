import { mkdir, readdir, rename, rm, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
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
  /** What is reported of a command that does this. */
  const track = async (command: () => Promise<unknown>) => {
    const { report } = await watchFolder(root);
    await command();
    return (await report(changes)).map((entry) =>
      valueAt(entry, "op") === "remove"
        ? "forgotten"
        : `${String(valueAt(entry, "change"))} ${String(valueAt(entry, "path"))}`,
    );
  };
  return { root, at, write, track };
}

test("in a large folder, what a command makes is named before all that it moves", async () => {
  const photos = Array.from({ length: 3_000 }, (_, index) => `photos/${index}.jpg`);
  const { at, write, track } = await setUp(photos);
  const reported = await track(async () => {
    await rename(at("photos"), at("2026"));
    await write("2026/report.md");
  });
  expect(reported[0]).toBe("generated 2026/report.md");
  expect(reported.filter((entry) => /^moved 2026\/\d+\.jpg$/.test(entry))).toHaveLength(999);
  expect(reported.filter((entry) => /^(?:generated|deleted)/.test(entry))).toHaveLength(1);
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
