import { constants, lstatSync, readdirSync, type Dirent } from "node:fs";
import { open, realpath } from "node:fs/promises";
import path from "node:path";

/** Reads other programs' files below the member's home: bounded, and through no symbolic link. */

const pathDenied = () => new Error("TODAY_SOURCE_PATH_DENIED");

/** The file's real path, which has to be the one that it was named by. */
export async function requirePlainPath(home: string, file: string): Promise<string> {
  const realHome = await realpath(home);
  const real = await realpath(file);
  const relative = path.relative(home, file);
  const isBelow = relative !== "" && relative.split(path.sep)[0] !== ".." && !path.isAbsolute(relative);
  if (!isBelow || real !== path.join(realHome, relative)) throw pathDenied();
  return real;
}

/** Text from the file's end begins with a whole line. */
export async function readBounded(
  home: string,
  file: string,
  limit: number,
  from: "start" | "end" = "start",
): Promise<Buffer> {
  await requirePlainPath(home, file);
  // A pipe in the file's place must not wait for its writer.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  await using handle = await open(file, flags);
  const stat = await handle.stat();
  if (!stat.isFile()) throw new Error("TODAY_SOURCE_FILE_INVALID");
  const start = from === "end" ? Math.max(0, stat.size - limit) : 0;
  const bytes = Buffer.allocUnsafe(Math.min(limit, stat.size - start));
  let length = 0;
  while (length < bytes.length) {
    const { bytesRead } = await handle.read(bytes, length, bytes.length - length, start + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  const whole = bytes.subarray(0, length);
  return start > 0 ? whole.subarray(whole.indexOf(0x0a) + 1) : whole;
}

export interface RecentFile {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt: number;
}

const MAX_VISITED = 8000;
const MAX_ENTRIES = 1000;
const SKIPPED = new Set([
  "mcps",
  "terminals",
  "logs",
  "cache",
  "subagents",
  ".auth",
  "node_modules",
  "skills",
  "plugins",
  "extensions",
]);

/** Newest names first: programs name their files by time. */
const { compare } = new Intl.Collator();

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function statOf(file: string): RecentFile | undefined {
  const stat = lstatSync(file, { throwIfNoEntry: false });
  return stat?.isFile() ? { path: file, size: stat.size, modifiedAt: stat.mtimeMs } : undefined;
}

/**
 * The newest files that the rule accepts by their path below the root, written with "/". It waits for nothing, which is
 * much faster for thousands of files, and belongs in a thread.
 */
export function recentFiles(
  root: string,
  depth: number,
  accepts: (relativePath: string) => boolean,
  limit: number,
): RecentFile[] {
  const folders = [{ folder: root, level: 0 }];
  const files: RecentFile[] = [];
  let visited = 0;
  for (const { folder, level } of folders) {
    if (visited > MAX_VISITED) break;
    const newest = entriesOf(folder)
      .sort((one, other) => compare(other.name, one.name))
      .slice(0, MAX_ENTRIES);
    for (const entry of newest) {
      visited += 1;
      if (visited > MAX_VISITED) break;
      const file = path.join(folder, entry.name);
      if (entry.isDirectory()) {
        if (level < depth && !SKIPPED.has(entry.name)) folders.push({ folder: file, level: level + 1 });
      } else if (entry.isFile() && accepts(path.relative(root, file).replaceAll(path.sep, "/"))) {
        const found = statOf(file);
        if (found) files.push(found);
      }
    }
  }
  return files.sort((one, other) => other.modifiedAt - one.modifiedAt).slice(0, limit);
}
