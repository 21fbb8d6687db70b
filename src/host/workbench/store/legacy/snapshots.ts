import { readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StructuredHistoryEntry } from "../../../../shared/workbench/history.ts";
import type { StoredWorkbenchSession } from "../../../../shared/workbench/sessions.ts";
import {
  createFile,
  flushDirectory,
  makeDirectory,
  moveFile,
  retrySharing,
  temporaryName,
  unlessMissing,
} from "../../../files/durable.ts";
import { reportFailure, type FailureReport } from "../folder.ts";
import { isLegacySnapshotFilename, isLegacyTemporaryFile, legacySessionIdFromFilename } from "./names.ts";

const BACKUPS = "legacy-backups-v1";
const STALE_MS = 24 * 60 * 60 * 1000;
const READ_RETRY_DELAYS_MS = [50, 100, 200, 400];

const READ_FAILED = "WORKBENCH_SESSION_READ_FAILED";
export const IMPORT_FAILED = "WORKBENCH_SESSION_LEGACY_IMPORT_FAILED";

/** A file that was read, as it was then. */
export interface LegacySnapshot {
  readonly name: string;
  readonly file: string;
  readonly version: string;
  readonly modifiedAt: number;
  readonly text: string;
}

const namesIn = (directory: string): string[] => unlessMissing(() => readdirSync(directory)) ?? [];

export const legacySnapshotNames = (directory: string): string[] =>
  namesIn(directory).filter(isLegacySnapshotFilename);

function stateOf(file: string): Pick<LegacySnapshot, "version" | "modifiedAt"> {
  const { ino, size, mtimeNs } = statSync(file, { bigint: true });
  return { version: `${ino} ${size} ${mtimeNs}`, modifiedAt: Number(mtimeNs) / 1e6 };
}

/** Keeps a copy of a snapshot before anything is made of it; the first copy stays. */
function backUp(directory: string, name: string, text: string): void {
  const backup = path.join(directory, BACKUPS, name);
  if (unlessMissing(() => statSync(backup))) return;
  makeDirectory(path.dirname(backup));
  const temporary = temporaryName(backup);
  createFile(temporary, Buffer.from(text));
  moveFile(temporary, backup);
  flushDirectory(path.dirname(backup));
}

/** Reads a snapshot and sees to its copy. */
export function readLegacySnapshot(directory: string, name: string, report: FailureReport): LegacySnapshot {
  const file = path.join(directory, name);
  try {
    const state = stateOf(file);
    const text = retrySharing(() => readFileSync(file, "utf8"), READ_RETRY_DELAYS_MS);
    backUp(directory, name, text);
    return { name, file, ...state, text };
  } catch (failure) {
    reportFailure(report, READ_FAILED, name, failure);
    throw new Error(READ_FAILED, { cause: failure });
  }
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

export function parseLegacySnapshot(
  { name, text }: LegacySnapshot,
  report: FailureReport,
): StoredWorkbenchSession {
  try {
    const session = parseStoredWorkbenchSession(JSON.parse(text));
    return { ...session, history: numbered(session.history) };
  } catch (failure) {
    reportFailure(report, IMPORT_FAILED, name, failure);
    throw new Error(IMPORT_FAILED, { cause: failure });
  }
}

/** The newest snapshot of each conversation; no more than one is ever held whole. */
export class LatestSnapshots {
  readonly #latest = new Map<string, { name: string; updatedAt: number; modifiedAt: number }>();

  add({ id, updatedAt }: StoredWorkbenchSession, { name, modifiedAt }: LegacySnapshot): void {
    const latest = this.#latest.get(id);
    const isNewer =
      !latest ||
      updatedAt > latest.updatedAt ||
      (updatedAt === latest.updatedAt && modifiedAt > latest.modifiedAt);
    if (isNewer) this.#latest.set(id, { name, updatedAt, modifiedAt });
  }

  get names(): string[] {
    return [...this.#latest.values()].map(({ name }) => name);
  }
}

/** Removes what was read, unless something else has come into its place since. */
export function removeReadSnapshots(snapshots: readonly Pick<LegacySnapshot, "file" | "version">[]): void {
  for (const { file, version } of snapshots) {
    try {
      if (stateOf(file).version === version) rmSync(file);
    } catch {
      // It is read again at the next start, and found to be known.
    }
  }
}

/** What a save of an older release left behind, and no save under way can need any more. */
export function cleanupLegacyTemporarySnapshots(directory: string, startedAt: number): void {
  for (const name of namesIn(directory).filter(isLegacyTemporaryFile)) {
    const file = path.join(directory, name);
    try {
      if (statSync(file).mtimeMs <= startedAt - STALE_MS) rmSync(file);
    } catch {
      // It went by itself, or goes the next time.
    }
  }
}

/** Removes all that older releases kept of a deleted conversation. */
export function removeLegacySnapshots(root: string, sessionId: string): void {
  for (const directory of [root, path.join(root, BACKUPS)]) {
    for (const name of legacySnapshotNames(directory)) {
      if (legacySessionIdFromFilename(name) === sessionId)
        rmSync(path.join(directory, name), { force: true });
    }
  }
}
