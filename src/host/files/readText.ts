/*
 * Reads a text file that may be absent, and lets every failure but a missing file through to the
 * caller.
 */
import { readFile } from "node:fs/promises";

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === "ENOENT";

/** Nothing when the file does not exist. */
export async function readTextIfPresent(file: string): Promise<string | undefined> {
  try {
    // Without `await`, a rejection would leave the function without passing the `catch`.
    return await readFile(file, "utf8");
  } catch (failure) {
    if (isMissing(failure)) return undefined;
    throw failure;
  }
}
