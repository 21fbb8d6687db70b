import {
  normalizeWorkbenchSearchText,
  workbenchSearchSessionTitle,
} from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { StoredWorkbenchSession } from "../../../../shared/workbench/sessions.ts";
import { INDEX_CORRUPT, reportFailure, type SessionFolder } from "../folder.ts";
import { indexRow, parseIndexedSummary } from "../index/summaries.ts";
import { BLOCK_BITS, inTransaction } from "./database.ts";
import { tokensOfText } from "./tokens.ts";

const BLOCK_SIZE = 2 ** BLOCK_BITS;

/** What the index of conversations says of one. */
interface CurrentState {
  readonly id: string;
  readonly revision: number;
  readonly generation: number | null;
  readonly log_end: number | null;
}

interface IndexedState {
  readonly number: number;
  readonly generation: number | null;
  readonly log_end: number;
}

const tokensOf = (text: string) => [...tokensOfText(text)].join("");

function readSummary(folder: SessionFolder, id: string): StoredWorkbenchSession {
  try {
    const row = indexRow(folder, id);
    if (!row) throw new Error(INDEX_CORRUPT);
    return parseIndexedSummary(row);
  } catch (failure) {
    reportFailure(folder.report, INDEX_CORRUPT, id, failure);
    throw new Error(INDEX_CORRUPT, { cause: failure });
  }
}

function forget({ sql }: SessionFolder, session: number): void {
  for (const { number } of sql.all`SELECT number FROM search.blocks WHERE session = ${session}`) {
    const first = Number(number) * BLOCK_SIZE;
    sql.run`DELETE FROM search.texts WHERE rowid BETWEEN ${first} AND ${first + BLOCK_SIZE - 1}`;
    sql.run`DELETE FROM search.parts WHERE number BETWEEN ${first} AND ${first + BLOCK_SIZE - 1}`;
  }
  sql.run`DELETE FROM search.blocks WHERE session = ${session}`;
  sql.run`DELETE FROM search.titles WHERE rowid = ${session}`;
  sql.run`DELETE FROM search.summaries WHERE session = ${session}`;
  sql.run`DELETE FROM search.sessions WHERE number = ${session}`;
}

/** Indexes the title and the prompt, unless they are what they were. */
function indexSummary({ sql }: SessionFolder, session: number, summary: StoredWorkbenchSession): void {
  const title = normalizeWorkbenchSearchText(workbenchSearchSessionTitle(summary));
  const prompt = normalizeWorkbenchSearchText(summary.prompt);
  const { changes } = sql.run`INSERT INTO search.summaries (session, created_at, title, prompt)
    VALUES (${session}, ${summary.createdAt}, ${title}, ${prompt})
    ON CONFLICT (session) DO UPDATE SET title = excluded.title, prompt = excluded.prompt
      WHERE title <> excluded.title OR prompt <> excluded.prompt`;
  if (changes === 0) return;
  const tokens = tokensOf(title) + tokensOf(prompt);
  sql.run`INSERT OR REPLACE INTO search.titles (rowid, tokens) VALUES (${session}, ${tokens})`;
}

/** A number for one more part of the conversation's texts. */
function nextPart({ sql }: SessionFolder, session: number): number {
  const last = sql.get`SELECT number, parts FROM search.blocks WHERE session = ${session}
    ORDER BY number DESC LIMIT 1` as { number: number; parts: number } | undefined;
  if (last && last.parts < BLOCK_SIZE) {
    sql.run`UPDATE search.blocks SET parts = parts + 1 WHERE number = ${last.number}`;
    return last.number * BLOCK_SIZE + last.parts;
  }
  const added = sql.run`INSERT INTO search.blocks (session, parts, newest) VALUES (${session}, 1, 0)`;
  return Number(added.lastInsertRowid) * BLOCK_SIZE;
}

function indexEntry(
  folder: SessionFolder,
  session: number,
  sequence: number,
  at: number,
  text: string,
): void {
  const { sql } = folder;
  const numbers =
    sql.all`SELECT number FROM search.parts WHERE session = ${session} AND sequence = ${sequence}
    ORDER BY number`.map(({ number }) => Number(number));
  for (const tokens of tokensOfText(text)) {
    const number = numbers.shift() ?? nextPart(folder, session);
    sql.run`INSERT OR REPLACE INTO search.parts (number, session, sequence)
      VALUES (${number}, ${session}, ${sequence})`;
    sql.run`INSERT OR REPLACE INTO search.texts (rowid, tokens) VALUES (${number}, ${tokens})`;
    sql.run`UPDATE search.blocks SET newest = ${at} WHERE number = ${number >> BLOCK_BITS} AND newest < ${at}`;
  }
  for (const number of numbers) {
    sql.run`DELETE FROM search.parts WHERE number = ${number}`;
    sql.run`DELETE FROM search.texts WHERE rowid = ${number}`;
  }
}

/** Indexes what was added to the conversation's log since the last time. */
function indexSession(folder: SessionFolder, { id, revision, generation, log_end }: CurrentState): void {
  const { sql } = folder;
  let known = sql.get`SELECT number, generation, log_end FROM search.sessions WHERE id = ${id}` as
    | IndexedState
    | undefined;
  if (known && known.generation !== generation) {
    forget(folder, known.number);
    known = undefined;
  }
  const summary = readSummary(folder, id);
  const { updatedAt, experience = "workbench" } = summary;
  const workspaceId = experience === "workbench" ? summary.workspaceId : null;
  sql.run`INSERT INTO search.sessions (id, revision, generation, log_end, workspace_id, updated_at)
    VALUES (${id}, ${revision}, ${generation}, ${log_end ?? 0}, ${workspaceId}, ${updatedAt})
    ON CONFLICT (id) DO UPDATE SET revision = excluded.revision, log_end = excluded.log_end,
      workspace_id = excluded.workspace_id, updated_at = excluded.updated_at`;
  if (workspaceId === null) return;
  const session =
    known?.number ?? Number(sql.get`SELECT number FROM search.sessions WHERE id = ${id}`?.number);
  indexSummary(folder, session, summary);
  for (const { sequence, occurred_at } of sql.iterate`SELECT sequence, occurred_at FROM main.workbench_history
    WHERE session_id = ${id} AND coalesce(log_offset, 0) >= ${known?.log_end ?? 0} ORDER BY log_offset`) {
    const entry = sql.get`SELECT search_text FROM workbench_effective_history
      WHERE session_id = ${id} AND sequence = ${sequence}`;
    indexEntry(folder, session, Number(sequence), Number(occurred_at), String(entry?.search_text));
  }
}

/**
 * Brings the search index in step with the conversations, or as far as it gets in the time: then it gives
 * false.
 */
export function followChanges(folder: SessionFolder, milliseconds = Infinity): boolean {
  const { sql } = folder;
  const start = performance.now();
  // Whoever writes must lock before reading, or another process may write in between.
  sql.run`DELETE FROM search.sessions WHERE number IS NULL`;
  const changed =
    sql.all`SELECT current.session_id AS id, current.revision, current.generation, current.log_end
    FROM main.workbench_history_state AS current
    LEFT JOIN search.sessions AS indexed ON indexed.id = current.session_id
    WHERE (indexed.revision, indexed.generation) IS NOT (current.revision, current.generation)
      OR indexed.id IS NULL` as unknown as CurrentState[];
  for (const state of changed) {
    if (performance.now() - start > milliseconds) return false;
    indexSession(folder, state);
  }
  const deleted = sql.all`SELECT number FROM search.sessions
    WHERE id NOT IN (SELECT session_id FROM main.workbench_history_state)`;
  for (const { number } of deleted) forget(folder, Number(number));
  return true;
}
