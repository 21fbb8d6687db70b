import { lstat, opendir } from "node:fs/promises";
import path from "node:path";
import { fileEntry, type FileChange } from "../files/places.ts";
import { versionOf } from "../files/replaceFile.ts";

/** Bounds the cost of two scans per command. Files near the top of the folder are seen first. */
const MAX_ENTRIES = 2_000;
const MAX_REPORTED = 100;
const SKIPPED = /^(?:\..*|node_modules|__pycache__|venv)$/;

interface Snapshot {
  readonly files: ReadonlyMap<string, string>;
  /** The folders that were listed to their end. */
  readonly listed: ReadonlySet<string>;
  readonly folders: ReadonlySet<string>;
}

async function snapshot(root: string): Promise<Snapshot> {
  const names: string[] = [];
  const folders = new Set(["."]);
  const listed = new Set<string>();
  let seen = 0;
  for (const folder of folders) {
    try {
      for await (const entry of await opendir(path.join(root, folder), { bufferSize: 256 })) {
        if (++seen > MAX_ENTRIES) break;
        if (SKIPPED.test(entry.name)) continue;
        const name = path.posix.join(folder, entry.name);
        if (entry.isDirectory()) folders.add(name);
        else if (entry.isFile()) names.push(name);
      }
    } catch {
      continue;
    }
    if (seen > MAX_ENTRIES) break;
    listed.add(folder);
  }
  const stats = await Promise.all(names.map((name) => lstat(path.join(root, name)).catch(() => undefined)));
  const files = new Map<string, string>();
  names.forEach((name, index) => stats[index] && files.set(name, versionOf(stats[index])));
  return { files, listed, folders };
}

/** A file that a bounded scan did not reach may still be there. */
function isKnownAbsent(scan: Snapshot, name: string): boolean {
  if (scan.files.has(name) || scan.folders.has(name)) return false;
  const parent = path.posix.dirname(name);
  return scan.listed.has(parent) || isKnownAbsent(scan, parent);
}

/** Call before a command; the returned function gives the resource entries of the files that it changed. */
export async function trackFolderChanges(root: string): Promise<() => Promise<object[]>> {
  const before = await snapshot(root);
  return async () => {
    const after = await snapshot(root);
    const changes: [string, FileChange][] = [];
    for (const [name, version] of after.files) {
      if (isKnownAbsent(before, name)) changes.push([name, "generated"]);
      else if ((before.files.get(name) ?? version) !== version) changes.push([name, "modified"]);
    }
    for (const name of before.files.keys()) if (isKnownAbsent(after, name)) changes.push([name, "deleted"]);
    return changes.slice(0, MAX_REPORTED).flatMap(([name, change]) => fileEntry(name, change) ?? []);
  };
}
