import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { INDEX_CORRUPT, reportFailure, type SessionFolder } from "../folder.ts";
import type { SessionMetadata } from "../log/format.ts";

/** The row of a conversation, from which lists are made without opening a log. */
export interface IndexRow {
  readonly id: unknown;
  readonly workspace_id: unknown;
  readonly updated_at: unknown;
  readonly revision: unknown;
  readonly summary_json: unknown;
}

/** The index sorts by whole milliseconds, and cannot read back an integer that is not a safe one. */
export const indexTime = (time: number): number => Math.min(Math.trunc(time), Number.MAX_SAFE_INTEGER);

export const indexRow = ({ sql }: SessionFolder, sessionId: string): IndexRow | undefined =>
  sql.get`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
    WHERE id = ${sessionId}` as IndexRow | undefined;

export function upsertIndex({ sql }: SessionFolder, session: SessionMetadata, revision: number): void {
  const { id, workspaceId, updatedAt } = session;
  sql.run`INSERT INTO workbench_sessions (id, workspace_id, updated_at, revision, summary_json)
    VALUES (${id}, ${workspaceId}, ${indexTime(updatedAt)}, ${revision}, ${JSON.stringify({ ...session, history: [] })})
    ON CONFLICT (id) DO UPDATE SET workspace_id = excluded.workspace_id, updated_at = excluded.updated_at,
      revision = excluded.revision, summary_json = excluded.summary_json`;
}

export function parseIndexedSummary(row: IndexRow): StoredWorkbenchSession {
  const session = parseStoredWorkbenchSession(JSON.parse(String(row.summary_json)));
  const isSummary =
    session.id === row.id &&
    session.workspaceId === row.workspace_id &&
    indexTime(session.updatedAt) === row.updated_at &&
    session.history.length === 0 &&
    session.outputs === undefined;
  if (!isSummary) throw new Error(INDEX_CORRUPT);
  return session;
}

/** Nothing for a row that does not say what it should. */
export function readIndexRow(row: IndexRow): StoredWorkbenchSession | undefined {
  if (!isCount(row.revision) || row.revision === 0) return undefined;
  try {
    return parseIndexedSummary(row);
  } catch {
    return undefined;
  }
}

/** For lists and searches: one conversation that cannot be shown is reported, and hides no other. */
export function parseListedSummary(
  { report }: SessionFolder,
  row: IndexRow,
): StoredWorkbenchSession | undefined {
  try {
    return parseIndexedSummary(row);
  } catch (failure) {
    reportFailure(report, INDEX_CORRUPT, String(row.id), failure);
    return undefined;
  }
}

export function loadListedSummary(
  folder: SessionFolder,
  sessionId: string,
): StoredWorkbenchSession | undefined {
  const row = indexRow(folder, sessionId);
  return row && parseListedSummary(folder, row);
}

export function loadSummary(folder: SessionFolder, sessionId: string): StoredWorkbenchSession | null {
  const row = indexRow(folder, sessionId);
  return row ? parseIndexedSummary(row) : null;
}
