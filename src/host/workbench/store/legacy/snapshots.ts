import { readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { retrySharing } from "@corvane/node/sharingFailures.ts";
import {
  createFile,
  flushDirectory,
  makeDirectory,
  moveFile,
  temporaryName,
  unlessMissing,
} from "../../../files/durable.ts";
import { reportFailure, type FailureReport } from "../folder.ts";
import {
  isLegacySnapshotFilename,
  isWorkbenchSessionTemporaryFile,
  legacySessionIdFromFilename,
  WORKBENCH_SESSION_TEMPORARY_STALE_MS,
} from "./names.ts";

export const LEGACY_BACKUPS_DIRECTORY = "legacy-backups-v1";
const READ_RETRY_DELAYS_MS = [50, 100, 200, 400];

const READ_FAILED = "WORKBENCH_SESSION_READ_FAILED";
export const IMPORT_FAILED = "WORKBENCH_SESSION_LEGACY_IMPORT_FAILED";

/** A file that was read, as it was then. */
export interface ReadFile {
  readonly name: string;
  readonly file: string;
  readonly version: string;
  readonly modifiedAt: number;
}

const namesIn = (directory: string): string[] => unlessMissing(() => readdirSync(directory)) ?? [];

export const legacySnapshotNames = (directory: string): string[] =>
  namesIn(directory).filter(isLegacySnapshotFilename);

function stateOf(file: string): Pick<ReadFile, "version" | "modifiedAt"> {
  const { ino, size, mtimeNs } = statSync(file, { bigint: true });
  return { version: `${ino} ${size} ${mtimeNs}`, modifiedAt: Number(mtimeNs) / 1e6 };
}

/** Keeps a copy of a snapshot before anything is made of it; the first copy stays. */
function backUp(directory: string, name: string, text: string): void {
  const backup = path.join(directory, LEGACY_BACKUPS_DIRECTORY, name);
  if (unlessMissing(() => statSync(backup))) return;
  makeDirectory(path.dirname(backup));
  const temporary = temporaryName(backup);
  createFile(temporary, Buffer.from(text));
  moveFile(temporary, backup);
  flushDirectory(path.dirname(backup));
}

/** No two entries may have one number, which older releases did not see to. */
function numbered(history: readonly StructuredHistoryEntry[]): readonly StructuredHistoryEntry[] {
  if (new Set(history.map(({ sequence }) => sequence)).size === history.length) return history;
  let last = 0;
  return history.map((entry) => {
    last = Math.max(entry.sequence, last + 1);
    return { ...entry, sequence: last };
  });
}

/** Reads a snapshot and sees to its copy; fails for one that cannot be read or is damaged. */
export function readLegacySnapshot(
  directory: string,
  name: string,
  report: FailureReport,
): { readonly read: ReadFile; readonly session: StoredWorkbenchSession } {
  const file = path.join(directory, name);
  let failed = READ_FAILED;
  try {
    const read = { name, file, ...stateOf(file) };
    const text = retrySharing(() => readFileSync(file, "utf8"), READ_RETRY_DELAYS_MS);
    backUp(directory, name, text);
    failed = IMPORT_FAILED;
    const session = parseStoredWorkbenchSession(JSON.parse(text));
    return { read, session: { ...session, history: numbered(session.history) } };
  } catch (failure) {
    reportFailure(report, failed, name, failure);
    throw new Error(failed, { cause: failure });
  }
}

/** Removes what was read, unless something else has come into its place since. */
export function removeReadFiles(files: readonly ReadFile[]): void {
  for (const { file, version } of files) {
    try {
      if (stateOf(file).version === version) rmSync(file);
    } catch {
      // It is read again at the next start, and found to be known.
    }
  }
}

/** What a save of an older release left behind, and no save under way can need any more. */
export function cleanupLegacyTemporarySnapshots(directory: string, startedAt: number): void {
  for (const name of namesIn(directory).filter(isWorkbenchSessionTemporaryFile)) {
    const file = path.join(directory, name);
    try {
      if (statSync(file).mtimeMs <= startedAt - WORKBENCH_SESSION_TEMPORARY_STALE_MS) rmSync(file);
    } catch {
      // It went by itself, or goes the next time.
    }
  }
}

/** Removes all that older releases kept of a deleted conversation. */
export function removeLegacySnapshots(root: string, sessionId: string): void {
  for (const directory of [root, path.join(root, LEGACY_BACKUPS_DIRECTORY)]) {
    for (const name of legacySnapshotNames(directory)) {
      if (legacySessionIdFromFilename(name) === sessionId)
        rmSync(path.join(directory, name), { force: true });
    }
  }
}
