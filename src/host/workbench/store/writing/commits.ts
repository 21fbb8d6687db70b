import { isDeepStrictEqual } from "node:util";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import { sha256Bytes } from "../../../files/digests.ts";
import type { SessionFolder } from "../folder.ts";
import type { ProjectionState } from "../index/projection.ts";
import {
  STORE_VERSION,
  type HistoryChange,
  type SessionLogCommit,
  type SessionMetadata,
} from "../log/format.ts";
import type { SessionUpdate } from "./updates.ts";

const HISTORY_INVALID = "WORKBENCH_HISTORY_INVALID";

/** A record's changes, read and checked. */
export interface SessionChanges extends Pick<SessionUpdate, "historyLength" | "firstSequence" | "changes"> {
  /** Nothing when they are as they were; null when there are none any more. */
  readonly outputs: WorkbenchOutputSnapshot | null | undefined;
}

interface StoredEntry {
  readonly history_index: number;
  readonly log_length: number | null;
  readonly entry_digest: string | null;
}

/** Whether the row says the same as the entry, in whatever order its members stand. */
function isStored(
  { sql }: SessionFolder,
  sessionId: string,
  row: StoredEntry,
  entry: StructuredHistoryEntry,
): boolean {
  const text = Buffer.from(JSON.stringify(entry));
  if (row.entry_digest === sha256Bytes(text)) return true;
  if (row.log_length !== null && row.log_length !== text.length) return false;
  const stored = sql.get`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND history_index = ${row.history_index}`;
  return isDeepStrictEqual(JSON.parse(String(stored?.entry_json)), entry);
}

function haveOutputsChanged(
  { sql }: SessionFolder,
  sessionId: string,
  outputs: SessionChanges["outputs"],
): boolean {
  if (outputs === undefined) return false;
  const row = sql.get`SELECT output_json FROM workbench_outputs WHERE session_id = ${sessionId}`;
  const stored: unknown = typeof row?.output_json === "string" ? JSON.parse(row.output_json) : null;
  return !isDeepStrictEqual(stored, outputs);
}

/**
 * Whether the record holds only the newest part of what is stored. Nothing but the record itself shows that: it
 * may have been read, kept and handed on by anybody.
 */
function isWindow(
  { sql }: SessionFolder,
  sessionId: string,
  { historyLength, firstSequence }: SessionChanges,
  stored: ProjectionState,
): boolean {
  if (historyLength === 0 || firstSequence === undefined) return stored.historyLength > 0;
  const first = sql.get`SELECT history_index FROM workbench_history
    WHERE session_id = ${sessionId} AND sequence = ${firstSequence}`;
  return first !== undefined && Number(first.history_index) > 0;
}

/** The changes to a whole history, which are at their places already. */
function changesOfWhole(folder: SessionFolder, sessionId: string, { changes }: SessionChanges) {
  return changes.filter(({ index, entry }) => {
    const row = folder.sql.get`SELECT history_index, log_length, entry_digest FROM workbench_history
      WHERE session_id = ${sessionId} AND history_index = ${index}` as StoredEntry | undefined;
    return !row || !isStored(folder, sessionId, row, entry);
  });
}

/** The changes to the newest part of a history: known entries stay at their places, new ones come behind. */
function changesOfWindow(
  folder: SessionFolder,
  sessionId: string,
  { changes }: SessionChanges,
  stored: ProjectionState,
) {
  const { sql } = folder;
  const newest = sql.get`SELECT max(sequence) AS sequence FROM workbench_history WHERE session_id = ${sessionId}`;
  let last = Number(newest?.sequence ?? 0);
  let length = stored.historyLength;
  const placed: HistoryChange[] = [];
  for (const { entry } of changes) {
    const row = sql.get`SELECT history_index, log_length, entry_digest FROM workbench_history
      WHERE session_id = ${sessionId} AND sequence = ${entry.sequence}` as StoredEntry | undefined;
    if (row) {
      if (!isStored(folder, sessionId, row, entry)) placed.push({ index: row.history_index, entry });
      continue;
    }
    if (entry.sequence <= last) throw new Error(HISTORY_INVALID);
    placed.push({ index: length, entry });
    length += 1;
    last = entry.sequence;
  }
  return { historyLength: length, historyChanges: placed };
}

/** What the conversation's next line in its log says. Compares with the index, which must be in step. */
export function createCommit(
  folder: SessionFolder,
  metadata: SessionMetadata,
  record: SessionChanges,
  stored: ProjectionState | undefined,
): SessionLogCommit {
  const { id } = metadata;
  const history =
    stored && isWindow(folder, id, record, stored)
      ? changesOfWindow(folder, id, record, stored)
      : {
          historyLength: record.historyLength,
          historyChanges: stored ? changesOfWhole(folder, id, record) : record.changes,
        };
  // A summary comes without the history, and just so without the outputs.
  const isSummary = record.historyLength === 0 && history.historyLength > 0;
  const outputs = isSummary ? (record.outputs ?? undefined) : record.outputs;
  const outputsChanged = stored ? haveOutputsChanged(folder, id, outputs) : Boolean(outputs);
  return {
    type: "commit",
    version: STORE_VERSION,
    revision: (stored?.revision ?? 0) + 1,
    metadata,
    ...history,
    outputsChanged,
    ...(outputsChanged ? { outputs: outputs ?? null } : {}),
  };
}
