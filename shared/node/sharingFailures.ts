import { rename } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";

/** Windows refuses to replace a file that a scanner or indexer is just reading, at times for a second and more. */
export const SHARING_RETRY_DELAYS_MS: readonly number[] =
  process.platform === "win32" ? [20, 50, 100, 200, 500, 1000] : [];

const SHARING_FAILURES = new Set(["EPERM", "EACCES", "EBUSY"]);

export const isTransientWindowsRenameError = (failure: unknown): boolean =>
  SHARING_FAILURES.has((failure as NodeJS.ErrnoException).code ?? "");

/**
 * Moves a file, over another one if there is one, or a folder, in which Windows lets no file be open. What `check`
 * throws, right before each attempt, ends it.
 */
export async function moveWhenFree(from: string, to: string, check?: () => Promise<void>): Promise<void> {
  const move = async () => {
    await check?.();
    await rename(from, to);
  };
  for (const pause of SHARING_RETRY_DELAYS_MS) {
    try {
      return await move();
    } catch (failure) {
      if (!isTransientWindowsRenameError(failure)) throw failure;
      await delay(pause);
    }
  }
  return move();
}

const clock = new Int32Array(new SharedArrayBuffer(4));
const wait = (milliseconds: number) => void Atomics.wait(clock, 0, 0, milliseconds);

/** Tries again as long as Windows says that another program has the file open just now. For threads that may wait. */
export function retrySharing<Value>(
  use: () => Value,
  delays: readonly number[] = SHARING_RETRY_DELAYS_MS,
): Value {
  for (const pause of delays) {
    try {
      return use();
    } catch (failure) {
      if (!isTransientWindowsRenameError(failure)) throw failure;
      wait(pause);
    }
  }
  return use();
}
