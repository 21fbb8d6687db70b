import { chmod, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";

/** Writes validated files into a new folder; one that is there already fails it. */
export async function writeSkillTree<File extends Pick<SkillResource, "path" | "bytes">>(
  root: string,
  files: readonly File[],
  modeOf: (file: File) => number,
): Promise<void> {
  for (const file of files) {
    const target = path.join(root, ...file.path.split("/"));
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
    await writeFile(target, file.bytes, { flag: "wx", mode: 0o600 });
    await chmod(target, modeOf(file));
  }
}

/** Sets the mode of a folder and of all folders in it. Links are not followed. */
export async function setFolderModes(folder: string, mode: number): Promise<void> {
  await chmod(folder, mode);
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await setFolderModes(path.join(folder, entry.name), mode);
  }
}

/** Best effort, also for a read-only tree. */
export async function removeSkillTree(folder: string): Promise<void> {
  await setFolderModes(folder, 0o700).catch(() => undefined);
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}
