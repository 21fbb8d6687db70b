import { readdir, rm } from "node:fs/promises";
import path from "node:path";

/** Browsers need a moment to let go of their files. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });

const removals = new Map<string, Promise<void>>();

async function removeAll(profileRoot: string): Promise<void> {
  const left = await readdir(profileRoot).catch((): string[] => []);
  await Promise.allSettled(left.map((name) => removeFolder(path.join(profileRoot, name))));
}

/**
 * Removes what earlier runs left after a crash, once in each run and before its own first profile. Only one
 * run at a time may use the folder.
 */
export function removeLeftProfiles(profileRoot: string): Promise<void> {
  const removal = removals.get(profileRoot) ?? removeAll(profileRoot);
  removals.set(profileRoot, removal);
  return removal;
}
