import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import type { SessionFolder } from "../folder.ts";
import { logPath } from "../log/file.ts";
import { LOG_CORRUPT, type SessionLogCommit } from "../log/format.ts";
import { applyChanges, readCommits } from "../log/replay.ts";
import { indexTime, upsertIndex } from "./summaries.ts";

const MIGRATION_MISMATCH = "WORKBENCH_SESSION_INDEX_MIGRATION_MISMATCH";

/** How far the index shows a conversation's log. */
export interface ProjectionState {
  readonly revision: number;
  readonly historyLength: number;
  /** How long the log was then; nothing when that was never noted. */
  readonly logEnd: number | null;
}

/** Where an entry lies in its log, with what the index sorts and filters by. */
interface EntryPlace {
  readonly sequence: number;
  readonly at: number;
  readonly kind: string;
  readonly offset: number;
  readonly length: number;
  readonly digest: string;
}

export const projectionState = ({ sql }: SessionFolder, sessionId: string): ProjectionState | undefined =>
  sql.get`SELECT revision, history_length AS historyLength, log_end AS logEnd
    FROM workbench_history_state WHERE session_id = ${sessionId}` as ProjectionState | undefined;

/** Whether an older index holds the conversation's texts itself. */
export const hasLegacyHistory = ({ sql }: SessionFolder, sessionId: string): boolean =>
  sql.get`SELECT 1 FROM workbench_history WHERE session_id = ${sessionId} AND log_offset IS NULL LIMIT 1` !==
  undefined;

/** Finds a commit's entries in its line, in their order. */
function createLocator(line: Buffer, offset: number): (entry: StructuredHistoryEntry) => EntryPlace {
  let cursor = 0;
  return (entry) => {
    const text = Buffer.from(JSON.stringify(entry));
    const found = line.indexOf(text, cursor);
    if (found < 0) throw new Error(LOG_CORRUPT);
    cursor = found + text.length;
    const { sequence, at, kind } = entry;
    return { sequence, at, kind, offset: offset + found, length: text.length, digest: sha256Bytes(text) };
  };
}

/** Over a row of the same sequence, if there is one. */
function writeRow({ sql }: SessionFolder, sessionId: string, index: number, place: EntryPlace): void {
  sql.run`INSERT INTO workbench_history (session_id, history_index, sequence, occurred_at, kind, entry_json,
      search_text, log_offset, log_length, entry_digest)
    VALUES (${sessionId}, ${index}, ${place.sequence}, ${indexTime(place.at)}, ${place.kind}, '', '',
      ${place.offset}, ${place.length}, ${place.digest})
    ON CONFLICT (session_id, history_index) DO UPDATE SET occurred_at = excluded.occurred_at,
      kind = excluded.kind, entry_json = '', search_text = '', log_offset = excluded.log_offset, log_length = excluded.log_length, entry_digest = excluded.entry_digest`;
}

function writeOutputs({ sql }: SessionFolder, sessionId: string, { outputs }: SessionLogCommit): void {
  const text = outputs ? JSON.stringify(outputs) : null;
  sql.run`INSERT INTO workbench_outputs (session_id, output_json) VALUES (${sessionId}, ${text})
    ON CONFLICT (session_id) DO UPDATE SET output_json = excluded.output_json`;
}

export function writeState({ sql }: SessionFolder, sessionId: string, state: ProjectionState): void {
  const { revision, historyLength, logEnd } = state;
  sql.run`INSERT INTO workbench_history_state (session_id, revision, history_length, log_end, generation)
    VALUES (${sessionId}, ${revision}, ${historyLength}, ${logEnd}, random() >> 12)
    ON CONFLICT (session_id) DO UPDATE SET revision = excluded.revision,
      history_length = excluded.history_length, log_end = excluded.log_end`;
}

/** Shows a commit in the index, whose line (without its line feed) stands at this place of the log. */
export function applyProjectionCommit(
  folder: SessionFolder,
  sessionId: string,
  commit: SessionLogCommit,
  line: Buffer,
  offset: number,
): void {
  const { sql } = folder;
  const { revision, historyLength, historyChanges, outputsChanged } = commit;
  sql.run`DELETE FROM workbench_history WHERE session_id = ${sessionId} AND history_index >= ${historyLength}`;
  // Entries that change places give up their sequences first, for no two rows may hold the same.
  for (const { index, entry } of historyChanges) {
    sql.run`DELETE FROM workbench_history
      WHERE session_id = ${sessionId} AND history_index = ${index} AND sequence <> ${entry.sequence}`;
  }
  const locate = createLocator(line, offset);
  for (const { index, entry } of historyChanges) writeRow(folder, sessionId, index, locate(entry));
  if (outputsChanged) writeOutputs(folder, sessionId, commit);
  writeState(folder, sessionId, { revision, historyLength, logEnd: offset + line.length + 1 });
}

export function deleteProjection({ sql }: SessionFolder, sessionId: string): void {
  sql.run`DELETE FROM workbench_history WHERE session_id = ${sessionId}`;
  sql.run`DELETE FROM workbench_outputs WHERE session_id = ${sessionId}`;
  sql.run`DELETE FROM workbench_history_state WHERE session_id = ${sessionId}`;
}

/** What an older index holds of the conversation must stand in its log, at the revision that it shows. */
function createLegacyCheck(folder: SessionFolder, sessionId: string) {
  const revision = hasLegacyHistory(folder, sessionId) && projectionState(folder, sessionId)?.revision;
  if (!revision) return undefined;
  const rows = folder.sql.all`SELECT history_index, entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} ORDER BY history_index`;
  const digests = rows.map(({ entry_json }) => sha256Bytes(String(entry_json)));
  let isChecked = false;
  return {
    look(commit: SessionLogCommit, places: readonly EntryPlace[]): void {
      if (commit.revision !== revision) return;
      isChecked =
        places.length === digests.length && places.every(({ digest }, at) => digest === digests[at]);
      if (!isChecked) throw new Error(MIGRATION_MISMATCH);
    },
    finish(): void {
      if (!isChecked) throw new Error(LOG_CORRUPT);
    },
  };
}

/**
 * Makes the index show the log, whatever it showed before. Needs the write lock, and leaves everything as
 * it was when the log is damaged.
 */
export function rebuildProjectionFromLog(folder: SessionFolder, sessionId: string): ProjectionState {
  const file = logPath(folder.logs, sessionId);
  folder.database.exec("SAVEPOINT rebuild");
  try {
    const check = createLegacyCheck(folder, sessionId);
    const places: EntryPlace[] = [];
    let outputs: SessionLogCommit | undefined;
    let last: SessionLogCommit | undefined;
    let logEnd = 0;
    for (const { commit, line, offset } of readCommits(file, sessionId)) {
      const locate = createLocator(line, offset);
      applyChanges(places, commit, ({ entry }) => locate(entry));
      check?.look(commit, places);
      if (commit.outputsChanged) outputs = commit;
      last = commit;
      logEnd = offset + line.length + 1;
    }
    check?.finish();
    if (!last) throw new Error(LOG_CORRUPT);
    const { metadata, revision, historyLength } = last;
    parseStoredWorkbenchSession({ ...metadata, history: [], outputs: outputs?.outputs ?? undefined });
    upsertIndex(folder, metadata, revision);
    deleteProjection(folder, sessionId);
    places.forEach((place, index) => writeRow(folder, sessionId, index, place));
    if (outputs) writeOutputs(folder, sessionId, outputs);
    const state = { revision, historyLength, logEnd };
    writeState(folder, sessionId, state);
    folder.database.exec("RELEASE rebuild");
    return state;
  } catch (failure) {
    folder.database.exec("ROLLBACK TO rebuild; RELEASE rebuild");
    throw failure;
  }
}
