import { chmod, constants, copyFile, lstat, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import path from "node:path";

const MAX_KEPT_BYTES = 1 << 30;

async function sizeOf(folder: string): Promise<number> {
  const sizes = (await readdir(folder)).map(async (name) => (await lstat(path.join(folder, name))).size);
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

/** The latest one stays, however large it is. */
async function removeOldest(root: string, maxBytes: number): Promise<void> {
  const [latest = "", ...earlier] = (await readdir(root)).toSorted().toReversed();
  let size = await sizeOf(path.join(root, latest));
  for (const name of earlier) {
    const folder = path.join(root, name);
    // A sub-agent may have removed it just now.
    size += await sizeOf(folder).catch(() => 0);
    if (size > maxBytes) await rm(folder, { recursive: true, force: true });
  }
}

/** Copies a file that is about to be replaced to where its conversation keeps such files, and returns the copy. */
export async function keepVersion(
  outputFolder: string,
  file: string,
  maxBytes = MAX_KEPT_BYTES,
): Promise<string> {
  const root = path.join(outputFolder, "replaced");
  await mkdir(root, { recursive: true, mode: 0o700 });
  const copy = path.join(await mkdtemp(path.join(root, `${Date.now()}-`)), path.basename(file));
  await copyFile(file, copy, constants.COPYFILE_FICLONE);
  await chmod(copy, 0o600);
  await removeOldest(root, maxBytes);
  return copy;
}
