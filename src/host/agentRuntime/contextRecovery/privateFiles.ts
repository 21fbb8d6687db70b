import { randomUUID } from "node:crypto";
import { copyFile, link, lstat, mkdir, open, readdir, rm } from "node:fs/promises";
import path from "node:path";
import type { Stats } from "node:fs";

/**
 * Files that are written once. They appear whole or not at all, and nothing that stands is replaced, so
 * that two who restore the same conversation can't harm each other's work.
 */

export const recoveryRequired = (cause?: unknown): Error =>
  new Error("WORKBENCH_CONTEXT_RECOVERY_REQUIRED", { cause });

const hasCode = (failure: unknown, code: string) => (failure as NodeJS.ErrnoException).code === code;

/** What is there of the right kind, or nothing. Links are never followed, for they lead out of the place. */
async function examine(file: string, isRight: (found: Stats) => boolean): Promise<Stats | undefined> {
  const found = await lstat(file).catch((failure: unknown) => {
    if (hasCode(failure, "ENOENT")) return undefined;
    throw failure;
  });
  if (found && !isRight(found)) throw recoveryRequired();
  return found;
}

export const regularFile = (file: string) => examine(file, (found) => found.isFile());
export const regularDirectory = (file: string) => examine(file, (found) => found.isDirectory());

/** Names in a directory last only once the directory itself is flushed; Windows does it by itself. */
async function syncDirectory(directory: string): Promise<void> {
  if (process.platform === "win32") return;
  const handle = await open(directory, "r");
  await handle.sync().finally(() => handle.close());
}

export async function privateDirectory(directory: string): Promise<void> {
  if (await regularDirectory(directory)) return;
  const parent = path.dirname(directory);
  if (parent === directory) throw recoveryRequired();
  await privateDirectory(parent);
  await mkdir(directory, { mode: 0o700 }).catch((failure: unknown) => {
    if (!hasCode(failure, "EEXIST")) throw failure;
  });
  await regularDirectory(directory);
  await syncDirectory(parent);
}

/** Makes the file with what the writer puts into the one that it is given, unless the file is there. */
export async function publishFile(target: string, write: (file: string) => Promise<unknown>): Promise<void> {
  if (await regularFile(target)) return;
  const temporary = `${target}.${randomUUID()}.pending`;
  try {
    await write(temporary);
    const handle = await open(temporary, "r+");
    try {
      await handle.chmod(0o600);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await link(temporary, target).catch((failure: unknown) => {
      if (!hasCode(failure, "EEXIST")) throw failure;
    });
    if (!(await regularFile(target))) throw recoveryRequired();
    await syncDirectory(path.dirname(target));
  } finally {
    await rm(temporary, { force: true });
  }
}

export async function copyOutputTree(source: string, target: string): Promise<void> {
  if (!(await regularDirectory(source))) return;
  await privateDirectory(target);
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [path.join(source, entry.name), path.join(target, entry.name)];
    if (entry.isDirectory()) await copyOutputTree(from, to);
    else if (entry.isFile()) await publishFile(to, (file) => copyFile(from, file));
    else throw recoveryRequired();
  }
}
