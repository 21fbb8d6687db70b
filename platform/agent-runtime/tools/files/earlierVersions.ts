import { chmod, constants, copyFile, lstat, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import path from "node:path";

const MAX_KEPT_BYTES = 1 << 30;

const rootOf = (outputFolder: string): string => path.join(outputFolder, "replaced");

async function sizeOf(folder: string): Promise<number> {
  const names = await readdir(folder, { recursive: true });
  const found = await Promise.all(names.map((name) => lstat(path.join(folder, name))));
  return found.reduce((sum, each) => sum + (each.isFile() ? each.size : 0), 0);
}

/** The latest ones stay, however large they are. */
export async function removeOldestVersions(outputFolder: string, maxBytes = MAX_KEPT_BYTES): Promise<void> {
  const root = rootOf(outputFolder);
  const [latest, ...earlier] = (await readdir(root).catch((): string[] => [])).toSorted().toReversed();
  if (latest === undefined) return;
  let size = await sizeOf(path.join(root, latest)).catch(() => 0);
  for (const name of earlier) {
    const folder = path.join(root, name);
    // A sub-agent may have removed it just now.
    size += await sizeOf(folder).catch(() => 0);
    if (size > maxBytes) await rm(folder, { recursive: true, force: true });
  }
}

/** Where a conversation keeps what is about to be replaced. */
export async function newVersionsFolder(outputFolder: string): Promise<string> {
  const root = rootOf(outputFolder);
  await mkdir(root, { recursive: true, mode: 0o700 });
  return mkdtemp(path.join(root, `${Date.now()}-`));
}

export async function copyVersion(file: string, copy: string): Promise<void> {
  await mkdir(path.dirname(copy), { recursive: true, mode: 0o700 });
  await copyFile(file, copy, constants.COPYFILE_FICLONE);
  await chmod(copy, 0o600);
}

/** Copies a file that is about to be replaced to where its conversation keeps such files, and returns the copy. */
export async function keepVersion(outputFolder: string, file: string, maxBytes?: number): Promise<string> {
  const copy = path.join(await newVersionsFolder(outputFolder), path.basename(file));
  await copyVersion(file, copy);
  await removeOldestVersions(outputFolder, maxBytes);
  return copy;
}
