import { readdir, rm, stat, statfs } from "node:fs/promises";
import path from "node:path";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { hasCode } from "../files/durable.ts";
import { removeAnalysisCopies } from "./analysisCopies.ts";
import { RecordingFiles } from "./recordingFiles.ts";

export const MINIMUM_START_FREE_BYTES = 335_544_320n;

export type AvailableBytes = (directory: string) => Promise<bigint>;

/** What this user may still write to the disk that holds the directory. */
export async function recorderAvailableBytes(directory: string): Promise<bigint> {
  const { bavail, bsize } = await statfs(directory, { bigint: true });
  return bavail * bsize;
}

export async function recordingIds(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory() && isUuid(entry.name)).map(({ name }) => name);
}

/** Damaged recordings have an age too, so that they can go. */
async function lastChange(directory: string): Promise<number> {
  const recording = await new RecordingFiles(directory).read().catch(() => undefined);
  const updated = Date.parse(recording?.updatedAt ?? "");
  if (updated > 0) return updated;
  return stat(directory).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
}

/**
 * Deletes the oldest recordings, whoever made them, until a new one has room. What their analyses were given goes
 * with them. Returns the ids of those that are gone. Not enough room is no failure.
 */
export async function reclaimRecorderStorageCapacity(
  root: string,
  active: { has(id: string): boolean },
  availableBytes: AvailableBytes = recorderAvailableBytes,
): Promise<readonly string[]> {
  const hasRoom = async () => (await availableBytes(root)) >= MINIMUM_START_FREE_BYTES;
  if (await hasRoom()) return [];

  const candidates: { readonly id: string; readonly age: number }[] = [];
  for (const id of await recordingIds(root)) {
    if (!active.has(id)) candidates.push({ id, age: await lastChange(path.join(root, id)) });
  }
  candidates.sort((one, other) => one.age - other.age || (one.id < other.id ? -1 : 1));

  const removed: string[] = [];
  for (const { id } of candidates) {
    if (active.has(id)) continue;
    const directory = path.join(root, id);
    try {
      const recording = await new RecordingFiles(directory).readOwner().catch(() => undefined);
      await removeAnalysisCopies(recording?.analysisCopies ?? []);
      await rm(directory, { recursive: true });
      removed.push(id);
    } catch (failure) {
      if (!hasCode(failure, "ENOENT")) continue;
    }
    if (await hasRoom()) break;
  }
  return removed;
}
