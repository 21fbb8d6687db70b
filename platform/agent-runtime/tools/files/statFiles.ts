import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import path from "node:path";

/** On a slow drive, others get a thread between them. */
const PARALLEL_FILES = 64;

/** A folder stands for all that is in it, but thousands of them would leave no room for what is new. */
const MAX_FOLDERS = 100;

/** In this order, a list that must end somewhere loses what matters least: the folders, and then what was changed last. */
export function latestFirst<Entry extends { readonly time: number; readonly isFolder: boolean }>(
  entries: readonly Entry[],
): Entry[] {
  const latest = entries.toSorted((one, other) => other.time - one.time);
  const folders = new Set(latest.filter(({ isFolder }) => isFolder).slice(0, MAX_FOLDERS));
  return [...folders, ...latest.filter((entry) => !folders.has(entry))];
}

/** The same of names, if there are too many. */
export async function latestNames(root: string, names: readonly string[], count: number) {
  if (names.length <= count) return names;
  const found = await statFiles(root, names, () => false);
  const entries = names.map((name) => {
    const stats = found.get(name);
    return { name, time: stats?.mtimeMs ?? 0, isFolder: stats?.isDirectory() ?? false };
  });
  return latestFirst(entries)
    .slice(0, count)
    .map(({ name }) => name);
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
