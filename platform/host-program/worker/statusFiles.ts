/*
 * Keeps an event log and a health snapshot in one directory, through which another process can
 * follow the worker. `openStatusFiles` creates the directory and returns two closures that share
 * the file paths and the last snapshot written. A change in health goes to its file first and then
 * into the log. After the directory exists, a failed write is dropped or logged and doesn't reach
 * the caller.
 */
import { appendFileSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  WORKER_HEALTH_FILE,
  WORKER_LOG_FILE,
  type WorkerHealth,
} from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { retrySharing } from "@corvane/node/sharingFailures.ts";

const MAX_LOG_BYTES = 1024 * 1024;

/** Ids, states and codes only: users read the log, and send it on. */
export type Log = (event: string, fields?: Readonly<Record<string, string | number>>) => void;

export const codeOf = (failure: unknown): string =>
  failureCode(failure) ?? String((failure as Partial<NodeJS.ErrnoException> | undefined)?.code ?? "UNKNOWN");

/** The two files through which the desktop sees the worker. */
export function openStatusFiles(directory: string, logName: string = WORKER_LOG_FILE) {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const logFile = path.join(directory, logName);
  const healthFile = path.join(directory, WORKER_HEALTH_FILE);
  let written: string | undefined;

  const log: Log = (event, fields = {}) => {
    const details = Object.entries(fields).map(([name, value]) => ` ${name}=${value}`);
    try {
      // The size is checked before the line is added, so the file may pass the limit by one line.
      // The next call then moves it to `.1`, replacing the one before. A missing file counts as 0.
      const size = statSync(logFile, { throwIfNoEntry: false })?.size ?? 0;
      if (size > MAX_LOG_BYTES) renameSync(logFile, `${logFile}.1`);
      appendFileSync(logFile, `${new Date().toISOString()} ${event}${details.join("")}\n`, { mode: 0o600 });
    } catch {
      // A full disk must not stop the work.
    }
  };

  function reportHealth(
    state: WorkerHealth["state"],
    consecutiveClaimFailures = 0,
    runningExecutions = 0,
  ): void {
    const counts = { consecutiveClaimFailures, runningExecutions };
    const health: WorkerHealth = { schemaVersion: 1, pid: process.pid, state, ...counts };
    const content = JSON.stringify(health);
    // `written` is set only after the rename, so a failed report is tried again even when its
    // values are the same.
    if (content === written) return;
    try {
      // The rename swaps in a complete file, so a reader doesn't meet half-written JSON.
      writeFileSync(`${healthFile}.tmp`, content, { mode: 0o600 });
      // On Windows it can't be replaced while the desktop reads it.
      retrySharing(() => renameSync(`${healthFile}.tmp`, healthFile));
      written = content;
      log("health", { state, ...counts });
    } catch (failure) {
      log("health-write-failed", { code: codeOf(failure) });
    }
  }

  return { log, reportHealth };
}

export type StatusFiles = ReturnType<typeof openStatusFiles>;
