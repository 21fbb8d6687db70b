import { randomUUID } from "node:crypto";
import { fsyncSync, readdirSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { flushDirectory, hasCode, makeDirectory, moveFile, withFile } from "../../../files/durable.ts";
import {
  INDEX_NAME,
  placesOf,
  readTogether,
  transaction,
  type FailureReport,
  type SessionFolder,
} from "../folder.ts";
import { openDatabase } from "../index/database.ts";
import { rebuildProjectionFromLog } from "../index/projection.ts";
import { indexRow, upsertIndex } from "../index/summaries.ts";
import { isDiskFull, isIndexFailure } from "../indexFailures.ts";
import { isLogName, logPath, readLastCommit, sessionIdOfLog } from "../log/file.ts";
import { isInStep, projectAgain, settleSession } from "./settle.ts";

const LOGS_MISSING = "WORKBENCH_SESSION_INDEX_RECOVERY_LOGS_MISSING";
const LOG_CHANGED = "WORKBENCH_SESSION_INDEX_RECOVERY_LOG_CHANGED";
const VERIFY_FAILED = "WORKBENCH_SESSION_INDEX_RECOVERY_VERIFY_FAILED";
const ROLLBACK_FAILED = "WORKBENCH_SESSION_INDEX_ROLLBACK_FAILED";

export function assertSoundIndex(database: DatabaseSync): void {
  const check = database.prepare("PRAGMA quick_check(1)").get();
  if (check?.quick_check !== "ok") throw new Error("database disk image is malformed");
}

/** Commits take longest, but nobody else can write meanwhile. */
const LOGS_AT_ONCE = 50;

function* groupsOf<Item>(items: readonly Item[]): Generator<readonly Item[]> {
  for (let start = 0; start < items.length; start += LOGS_AT_ONCE) {
    yield items.slice(start, start + LOGS_AT_ONCE);
  }
}

/** Nothing of a log that is damaged, which costs only its own conversation. */
function unlessDamaged<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (failure) {
    if (isIndexFailure(failure)) throw failure;
    return undefined;
  }
}

/** By its last line alone, so that people see that it is there, are warned of the damage, and can delete it. */
const listDamaged = (folder: SessionFolder, sessionId: string) =>
  unlessDamaged(() => {
    const last = readLastCommit(logPath(folder.logs, sessionId));
    if (last?.metadata.id === sessionId) upsertIndex(folder, last.metadata, last.revision);
  });

/**
 * Brings the index in step with every log. Of a conversation whose log is damaged the rows stay as they are:
 * it is still listed, and says that it is damaged when it is opened.
 */
export function recoverIndexFromLogs(folder: SessionFolder): void {
  const follow = (sessionId: string) => {
    unlessDamaged(() => {
      settleSession(folder, sessionId);
      if (!isInStep(folder, sessionId)) projectAgain(folder, sessionId);
    });
    if (!indexRow(folder, sessionId)) listDamaged(folder, sessionId);
  };
  const behind = readTogether(folder, () =>
    readdirSync(folder.logs).flatMap((name) => {
      const sessionId = sessionIdOfLog(name);
      if (sessionId === undefined || unlessDamaged(() => isInStep(folder, sessionId))) return [];
      return sessionId;
    }),
  );
  try {
    for (const group of groupsOf(behind)) transaction(folder, () => group.forEach(follow), "NORMAL");
  } catch (failure) {
    if (!isDiskFull(failure)) throw failure;
  }
}

const STAGING_PREFIX = ".index-rebuild-";
/** A younger staging folder may belong to a rebuild that another process is running. */
const STAGING_MAX_AGE_MS = 60 * 60 * 1000;

/** Removes what killed rebuilds have left. */
export function removeAbandonedRebuilds(root: string): void {
  for (const name of readdirSync(root)) {
    if (!name.startsWith(STAGING_PREFIX)) continue;
    const staging = path.join(root, name);
    try {
      if (Date.now() - statSync(staging).mtimeMs > STAGING_MAX_AGE_MS) rmSync(staging, { recursive: true });
    } catch {
      // Gone already, or held open by another program: the next start tries again.
    }
  }
}

const INDEX_FILES = ["", "-wal", "-shm"].map((suffix) => `${INDEX_NAME}${suffix}`);

/** The size and time of every log. */
function lookAtLogs(logs: string): ReadonlyMap<string, string> {
  const names = readdirSync(logs).filter(isLogName);
  return new Map(
    names.map((name) => {
      const { size, mtimeNs } = statSync(path.join(logs, name), { bigint: true });
      return [name, `${size} ${mtimeNs}`];
    }),
  );
}

const isSame = (one: ReadonlyMap<string, string>, other: ReadonlyMap<string, string>) =>
  one.size === other.size && [...one].every(([name, state]) => other.get(name) === state);

/** Makes an index of all logs that can be read; the start that follows reports the others. */
function makeIndex(indexFile: string, root: string, names: readonly string[], report: FailureReport): void {
  const folder = openDatabase(root, report, { ...placesOf(root), indexFile });
  let made = 0;
  try {
    const project = (name: string) => {
      const sessionId = sessionIdOfLog(name);
      if (sessionId === undefined) return;
      if (unlessDamaged(() => rebuildProjectionFromLog(folder, sessionId))) made += 1;
    };
    for (const group of groupsOf(names)) transaction(folder, () => group.forEach(project), "NORMAL");
    const rows = folder.database.prepare("SELECT count(*) AS count FROM workbench_sessions").get();
    const check = folder.database.prepare("PRAGMA quick_check(1)").get();
    if (rows?.count !== made || check?.quick_check !== "ok") throw new Error(VERIFY_FAILED);
  } finally {
    folder.database.close();
  }
  withFile(indexFile, "r+", fsyncSync);
}

/** Moves the index files that exist, and returns which. */
function moveIndexFiles(from: string, to: string, suffix = ""): string[] {
  return INDEX_FILES.filter((name) => {
    try {
      moveFile(path.join(from, name), path.join(to, `${name}${suffix}`));
      return true;
    } catch (failure) {
      if (hasCode(failure, "ENOENT")) return false;
      throw failure;
    }
  });
}

/** Puts the new index into place, or leaves everything as it was. */
function installIndex(root: string, staging: string, backup: string, report: FailureReport): void {
  let isInstalled = false;
  try {
    moveIndexFiles(root, backup);
    moveFile(path.join(staging, INDEX_NAME), placesOf(root).indexFile);
    isInstalled = true;
    flushDirectory(root);
    openDatabase(root, report).database.close();
  } catch (failure) {
    try {
      if (isInstalled) moveIndexFiles(root, staging, ".failed");
      moveIndexFiles(backup, root);
    } catch {
      report(ROLLBACK_FAILED, failure);
      throw new Error(ROLLBACK_FAILED, { cause: failure });
    }
    throw failure;
  }
}

/**
 * Makes a new index of the logs in the place of one that cannot be opened, whose files are kept beside it.
 * Gives up when another process writes to the logs meanwhile.
 */
export function rebuildUnavailableIndex(root: string, report: FailureReport): void {
  const id = randomUUID();
  const { logs } = placesOf(root);
  const staging = path.join(root, `${STAGING_PREFIX}${id}`);
  const backup = path.join(root, `index-backup-${id}`);
  let isStagingNeeded = false;
  try {
    makeDirectory(staging);
    const before = lookAtLogs(logs);
    if (before.size === 0) report(LOGS_MISSING, new Error(LOGS_MISSING));
    makeIndex(path.join(staging, INDEX_NAME), root, [...before.keys()], report);
    if (!isSame(before, lookAtLogs(logs))) throw new Error(LOG_CHANGED);
    makeDirectory(backup);
    installIndex(root, staging, backup, report);
  } catch (failure) {
    isStagingNeeded = failure instanceof Error && failure.message === ROLLBACK_FAILED;
    throw failure;
  } finally {
    if (!isStagingNeeded) rmSync(staging, { recursive: true, force: true });
  }
}
