import { execFile, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { lstat } from "node:fs/promises";
import { promisify } from "node:util";
import { isCleanAbsolutePath } from "./searchPath.ts";

/** Runs a program to its end and gives what it printed; no shell reads its arguments. */
export const executeFile = promisify(execFile);

/** Fails with the child's own failure when it can't start. */
export async function waitForChildSpawn(child: ChildProcess): Promise<void> {
  await once(child, "spawn");
}

/** Whether the file lies at the path itself: a link could lead elsewhere by the time it is run. */
export async function isDirectRegularFile(file: string, platform: NodeJS.Platform): Promise<boolean> {
  if (!isCleanAbsolutePath(file, platform)) return false;
  const status = await lstat(file).catch(() => undefined);
  return status?.isFile() ?? false;
}
