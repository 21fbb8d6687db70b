import { randomUUID } from "node:crypto";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** Windows refuses to replace a file that a scanner or indexer is just reading. */
export const SHARING_RETRY_DELAYS_MS = [20, 50, 100, 200];
const SHARING_FAILURES = new Set(["EPERM", "EACCES", "EBUSY"]);

export const isSharingFailure = (failure: unknown): boolean =>
  SHARING_FAILURES.has((failure as NodeJS.ErrnoException).code ?? "");

export async function replaceFile(temporary: string, file: string): Promise<void> {
  for (const delay of SHARING_RETRY_DELAYS_MS) {
    try {
      return await rename(temporary, file);
    } catch (failure) {
      if (!isSharingFailure(failure)) throw failure;
      await wait(delay);
    }
  }
  return rename(temporary, file);
}

/** Writes a private file so that a reader, or a start after a crash, sees the old or the new one whole. */
export async function writeFileAtomically(file: string, content: string | Uint8Array): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, content, { mode: 0o600, flag: "wx", flush: true });
    await replaceFile(temporary, file);
  } catch (failure) {
    await rm(temporary, { force: true });
    throw failure;
  }
}
