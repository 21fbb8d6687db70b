import { readdirSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { flushDirectory, moveFile, unlessMissing } from "../../../files/durable.ts";
import { reportFailure, type SessionFolder } from "../folder.ts";
import {
  applyProjectionCommit,
  projectionState,
  rebuildProjectionFromLog,
  writeState,
  type ProjectionState,
} from "../index/projection.ts";
import { indexRow, readIndexRow, upsertIndex, type IndexRow } from "../index/summaries.ts";
import { isIndexFailure } from "../indexFailures.ts";
import { logPath, readLastCommit, repairTornTail, sessionIdOfLog } from "../log/file.ts";
import { LOG_CORRUPT } from "../log/format.ts";
import { readCommits } from "../log/replay.ts";

/** What a crash leaves of a log that was being made or deleted. */
const LEFTOVER = /^(?<log>.+\.jsonl)\.[0-9a-f-]{36}\.(?<kind>tmp|deleted)$/;

const sizeOf = (file: string) => unlessMissing(() => statSync(file).size);

/**
 * Puts back the log of a conversation that the index still holds, and removes all other leftovers. Needs
 * the write lock: logs are made and deleted only by who has it.
 */
export function clearLeftovers(folder: SessionFolder): void {
  for (const name of readdirSync(folder.logs)) {
    const { log, kind } = LEFTOVER.exec(name)?.groups ?? {};
    if (log === undefined) continue;
    const sessionId = sessionIdOfLog(log);
    const [from, to] = [path.join(folder.logs, name), path.join(folder.logs, log)];
    const isMissed =
      kind === "deleted" && sessionId !== undefined && indexRow(folder, sessionId) !== undefined;
    if (isMissed && sizeOf(to) === undefined) {
      moveFile(from, to);
      continue;
    }
    try {
      rmSync(from, { force: true });
    } catch {
      // Another program has it open just now: it goes with the next start.
    }
  }
  flushDirectory(folder.logs);
}

export interface SettledSession {
  readonly summary: StoredWorkbenchSession;
  readonly state: ProjectionState;
}

/** The conversation as the index shows it, if that is all that stands in its log. */
function findInStep({ sql }: SessionFolder, sessionId: string, logEnd: number): SettledSession | undefined {
  const row = sql.get`SELECT summary_json AS summary, state.revision, history_length AS historyLength
    FROM workbench_sessions session JOIN workbench_history_state state ON session_id = id
    WHERE id = ${sessionId} AND log_end = ${logEnd} AND state.revision = session.revision
      AND json_valid(summary_json)`;
  if (!row) return undefined;
  const state = { revision: Number(row.revision), historyLength: Number(row.historyLength), logEnd };
  return { summary: JSON.parse(String(row.summary)) as StoredWorkbenchSession, state };
}

/**
 * Whether the index can be read, and shows all of the conversation's log by pointing into it. Each start asks this
 * of every conversation before the first one is listed, so it takes one query.
 */
export function isInStep({ logs, sql }: SessionFolder, sessionId: string): boolean {
  const size = sizeOf(logPath(logs, sessionId));
  if (size === undefined) return false;
  const row = sql.get`SELECT id, workspace_id, updated_at, session.revision, summary_json
    FROM workbench_sessions session JOIN workbench_history_state state ON session_id = id
    WHERE id = ${sessionId} AND log_end = ${size} AND state.revision = session.revision AND json_valid(summary_json)
      AND NOT EXISTS (SELECT 1 FROM workbench_history history WHERE history.session_id = id AND log_offset IS NULL)`;
  return row !== undefined && readIndexRow(row as unknown as IndexRow) !== undefined;
}

/** Shows what was added to the log since the index last followed it. */
function catchUp(folder: SessionFolder, sessionId: string, file: string): void {
  const row = indexRow(folder, sessionId);
  const state = projectionState(folder, sessionId);
  const summary = row && readIndexRow(row);
  if (!summary || !state) return;
  repairTornTail(file, state.logEnd ?? undefined);
  if (state.logEnd === null) {
    const last = readLastCommit(file);
    if (last?.revision !== state.revision || last.historyLength !== state.historyLength) return;
    writeState(folder, sessionId, { ...state, logEnd: statSync(file).size });
    return;
  }
  const from = { offset: state.logEnd, revision: state.revision, session: summary };
  for (const { commit, line, offset } of readCommits(file, sessionId, from)) {
    upsertIndex(folder, commit.metadata, commit.revision);
    applyProjectionCommit(folder, sessionId, commit, line, offset);
  }
}

/** Rebuilds the index from the whole log. */
export function projectAgain(folder: SessionFolder, sessionId: string): void {
  try {
    repairTornTail(logPath(folder.logs, sessionId));
    rebuildProjectionFromLog(folder, sessionId);
  } catch (failure) {
    // The index itself may be what fails.
    if (isIndexFailure(failure)) throw failure;
    reportFailure(folder.report, LOG_CORRUPT, sessionId, failure);
    throw new Error(LOG_CORRUPT, { cause: failure });
  }
}

/**
 * Brings the index in step with a conversation's log, whichever of the two a crash, a loss or another
 * process left behind; nothing without a log. Needs the write lock.
 */
export function settleSession(folder: SessionFolder, sessionId: string): SettledSession | undefined {
  const file = logPath(folder.logs, sessionId);
  let size = sizeOf(file);
  if (size === undefined && indexRow(folder, sessionId)) {
    clearLeftovers(folder);
    size = sizeOf(file);
  }
  if (size === undefined) return undefined;
  const known = findInStep(folder, sessionId, size);
  if (known) return known;
  const settled = () => findInStep(folder, sessionId, statSync(file).size);
  try {
    catchUp(folder, sessionId, file);
  } catch {
    // The whole log decides.
  }
  const caughtUp = settled();
  if (caughtUp) return caughtUp;
  projectAgain(folder, sessionId);
  const projected = settled();
  // Whoever took a log for missing would put a new one in its place.
  if (!projected) throw new Error(LOG_CORRUPT);
  return projected;
}
