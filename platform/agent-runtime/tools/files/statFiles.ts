import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import path from "node:path";

/** On a slow drive, others get a thread between them. */
const PARALLEL_FILES = 64;

/** Of too many names, those that were changed last, the latest first. */
export async function latestNames(root: string, names: readonly string[], count: number) {
  if (names.length <= count) return names;
  const found = await statFiles(root, names, () => false);
  const timeOf = (name: string) => found.get(name)?.mtimeMs ?? 0;
  return names.toSorted((one, other) => timeOf(other) - timeOf(one)).slice(0, count);
}

/**
 * Looks at one file after the other until it is to stop. Of what isn't there any more it gives nothing under the name, and
 * no name of what it hasn't come to.
 */
export async function statFiles(
  root: string,
  names: readonly string[],
  isOver: () => boolean,
): Promise<Map<string, Stats | undefined>> {
  const found = new Map<string, Stats | undefined>();
  for (let start = 0; start < names.length && !isOver(); start += PARALLEL_FILES) {
    const part = names.slice(start, start + PARALLEL_FILES);
    const stats = await Promise.all(part.map((name) => lstat(path.join(root, name)).catch(() => undefined)));
    part.forEach((name, index) => found.set(name, stats[index]));
  }
  return found;
}
