/*
 * Guards a directory with a file that holds its owner's process number. Acquiring creates the file
 * exclusively; if there is one already, it is removed when it names no process that can still hold
 * it, and creation is tried once more. The handle stays open until the lock is released.
 */
import { open, readFile, rm, stat, type FileHandle } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { isCount, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { hasCode } from "../../files/durable.ts";

/** Clocks are corrected shortly after a start. */
const START_TOLERANCE_MS = 60_000;

export interface InstallLock {
  readonly file: string;
  readonly handle: FileHandle;
}

const locked = (cause?: unknown) => new Error("DESENSITIZATION_INSTALL_LOCKED", { cause });

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only asks whether the process exists. A failure other than ESRCH, such as EPERM for
    // another user's process, counts as running.
    return process.kill(pid, 0);
  } catch (failure) {
    return !hasCode(failure, "ESRCH");
  }
}

/** The number of a process that held a lock before the computer started may be anybody's now. */
const isFromEarlierStart = async (file: string) =>
  (await stat(file)).mtimeMs < Date.now() - os.uptime() * 1000 - START_TOLERANCE_MS;

async function removeIfStale(file: string): Promise<void> {
  const text = await readFile(file, "utf8").catch(() => "");
  const pid = valueAt(parseJson(text), "pid");
  if (isCount(pid) && pid > 0) {
    if (isRunning(pid) && !(await isFromEarlierStart(file))) throw locked();
    // Read again because another process may have taken the file over since; changed text counts
    // as held.
    if ((await readFile(file, "utf8")) !== text) throw locked();
  }
  await rm(file, { force: true });
}

/** Keeps other processes, and other operations of this one, from changing the directory. */
export async function acquireInstallLock(home: string, fileName = "install.lock"): Promise<InstallLock> {
  const file = path.join(home, fileName);
  // With wx, an existing file gives EEXIST, so looking and claiming are one step.
  const create = () => open(file, "wx", 0o600);
  const handle = await create().catch(async (failure) => {
    if (!hasCode(failure, "EEXIST")) throw locked(failure);
    await removeIfStale(file);
    return create().catch((error) => {
      throw locked(error);
    });
  });
  try {
    await handle.writeFile(JSON.stringify({ pid: process.pid }));
  } catch (failure) {
    await handle.close();
    await rm(file, { force: true });
    throw locked(failure);
  }
  return { file, handle };
}

export async function releaseInstallLock(lock: InstallLock | undefined): Promise<void> {
  if (!lock) return;
  try {
    await lock.handle.close();
  } finally {
    // Happens even if closing fails, or the file would go on naming this running process.
    await rm(lock.file, { force: true });
  }
}
