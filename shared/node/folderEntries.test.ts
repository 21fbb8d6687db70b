import { Dirent } from "node:fs";
import { mkdir, mkdtemp, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { readFolder, readFolderSync } from "./folderEntries.ts";

test("files and folders are such also where the system lists them as links, as Windows does in OneDrive", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-entries-"));
  await mkdir(path.join(folder, "Contracts"));
  await writeFile(path.join(folder, "offer.txt"), "");
  await symlink(path.join(folder, "Contracts"), path.join(folder, "shortcut"), "junction");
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
