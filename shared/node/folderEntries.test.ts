/*
 * Checks how folder entries get their kind when the system's listing calls them links. One test
 * makes every listed entry claim to be a link and expects the real kinds; the other makes the
 * closer look fail and expects the listing's answer to stand. Both change shared state of Node's
 * modules, so each registers its restoration before the change.
 */
import fs, { Dirent } from "node:fs";
import { mkdir, mkdtemp, symlink, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readFolder, readFolderSync } from "./folderEntries.ts";

test("files and folders are such also where the system lists them as links, as Windows does in OneDrive", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-entries-"));
  await mkdir(path.join(folder, "Contracts"));
  await writeFile(path.join(folder, "offer.txt"), "");
  // "junction" matters only on Windows, where such a link needs no special rights.
  await symlink(path.join(folder, "Contracts"), path.join(folder, "shortcut"), "junction");
  onTestFinished(() => void vi.restoreAllMocks());
  // Only the listing's `Dirent` objects are falsified. `lstat` returns `Stats`, whose methods stay
  // real, so "shortcut" still turns out to be a link.
  vi.spyOn(Dirent.prototype, "isSymbolicLink").mockReturnValue(true);
  vi.spyOn(Dirent.prototype, "isDirectory").mockReturnValue(false);
  vi.spyOn(Dirent.prototype, "isFile").mockReturnValue(false);
  for (const entries of [await readFolder(folder), readFolderSync(folder)]) {
    const kinds = entries.map((entry) => [
      entry.name,
      entry.isDirectory() ? "folder" : entry.isFile() ? "file" : entry.isSymbolicLink() && "link",
    ]);
    expect(Object.fromEntries(kinds)).toEqual({ Contracts: "folder", "offer.txt": "file", shortcut: "link" });
  }
});

test("an entry that the system can't tell about hides none of the others", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-entries-"));
  await writeFile(path.join(folder, "offer.txt"), "");
  await symlink(folder, path.join(folder, "shortcut"), "junction");
  const { lstatSync } = fs;
  onTestFinished(() => {
    fs.lstatSync = lstatSync;
    syncBuiltinESMExports();
  });
  fs.lstatSync = (() => {
    throw new Error("The cloud file provider is not running.");
  }) as unknown as typeof lstatSync;
  // Named imports of built-in modules don't follow a change to the `fs` object until this call,
  // which is why the restoration makes it too.
  syncBuiltinESMExports();
  const entries = readFolderSync(folder).map((entry) => [entry.name, entry.isSymbolicLink()]);
  expect(Object.fromEntries(entries)).toEqual({ "offer.txt": false, shortcut: true });
});
