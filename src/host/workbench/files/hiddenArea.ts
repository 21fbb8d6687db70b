import { lstat, mkdir, realpath, writeFile } from "node:fs/promises";
import path from "node:path";
import { isInside } from "../../files/containment.ts";
import { hasCode } from "../../files/durable.ts";
import { HIDDEN_AREA } from "./places.ts";

/** Whoever commits the folder means their own files, and not what was attached or handed over. */
export async function keepHiddenAreaOutOfGit(cwd: string): Promise<void> {
  const area = path.join(cwd, HIDDEN_AREA);
  const found = await lstat(area).catch(() => undefined);
  if (!found?.isDirectory()) return;
  await writeFile(path.join(area, ".gitignore"), "*\n", { flag: "wx" }).catch((failure: unknown) => {
    if (!hasCode(failure, "EEXIST")) throw failure;
  });
}

/**
 * Makes a folder in the hidden area of a working directory, which is given by its real path. Each level is checked
 * before the next is made, so that a link never leads to a folder being created outside.
 */
export async function createHiddenFolder(
  root: string,
  names: readonly string[],
  refusal: string,
): Promise<string> {
  let folder = root;
  for (const name of [HIDDEN_AREA, ...names]) {
    await mkdir(path.join(folder, name), { recursive: true, mode: 0o700 });
    folder = await realpath(path.join(folder, name));
    if (!isInside(root, folder)) throw new Error(refusal);
  }
  await keepHiddenAreaOutOfGit(root);
  return folder;
}
