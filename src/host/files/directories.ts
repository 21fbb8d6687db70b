import { mkdir } from "node:fs/promises";
import { hasCode } from "./durable.ts";

/** Creates one directory, without parents; false when anything has that name already. */
export async function createDirectoryIfAbsent(directory: string): Promise<boolean> {
  try {
    await mkdir(directory);
    return true;
  } catch (error) {
    if (hasCode(error, "EEXIST")) return false;
    throw error;
  }
}
