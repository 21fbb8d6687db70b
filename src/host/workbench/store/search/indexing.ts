import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import { workbenchSearchSessionTitle } from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { loadListedSummary } from "../index/summaries.ts";
import { assertRoom } from "./database.ts";
import { isLeftOut, readSearchText } from "./entries.ts";
import { forgetTexts, indexEntry } from "./texts.ts";
import { toIndexedText, tokensOfText } from "./tokens.ts";

/** Others may need the search index meanwhile, and what is done stays done. */
const STEP_MS = 250;

/** What the index of conversations says of one that has changed, and what of it is indexed here. */
interface ChangedSession {
  readonly id: string;
  readonly revision: number;
  readonly generation: number | null;
  readonly log_end: number | null;
  readonly known_number: number | null;
  readonly known_generation: number | null;
  readonly known_end: number | null;
}

/** Whoever is going to write locks before reading, or another process could write in between. */
export function lockSearchIndex({ sql }: SessionFolder): void {
  sql.run`DELETE FROM search.sessions WHERE number IS NULL`;
}

function forget(folder: SessionFolder, session: number): void {
  const { sql } = folder;
  forgetTexts(folder, session);
  sql.run`INSERT OR REPLACE INTO search.titles (rowid, tokens) VALUES (${session}, '')`;
  sql.run`DELETE FROM search.summaries WHERE session = ${session}`;
  sql.run`DELETE FROM search.sessions WHERE number = ${session}`;
}

/** Indexes the title and the prompt, unless they are what they were. */
function indexSummary({ sql }: SessionFolder, session: number, summary: StoredWorkbenchSession): void {
  const title = normalizeWorkbenchSearchText(workbenchSearchSessionTitle(summary));
  const prompt = normalizeWorkbenchSearchText(summary.prompt);
  const texts = [toIndexedText(title), toIndexedText(prompt)] as const;
  const known = sql.get`SELECT title, prompt FROM search.summaries WHERE session = ${session}`;
  if (known?.title === texts[0] && known.prompt === texts[1]) return;
  const tokens = [...tokensOfText(title), ...tokensOfText(prompt)].join("");
  sql.run`INSERT OR REPLACE INTO search.summaries (session, created_at, title, prompt)
    VALUES (${session}, ${summary.createdAt}, ${texts[0]}, ${texts[1]})`;
  sql.run`INSERT OR REPLACE INTO search.titles (rowid, tokens) VALUES (${session}, ${tokens})`;
}

/** Indexes what the conversation's log has got since the last time; gives false when the time is over. */
function indexSession(folder: SessionFolder, changed: ChangedSession, isOver: () => boolean): boolean {
  const { sql } = folder;
  const { id, generation, known_number } = changed;
  let indexedEnd = changed.log_end ?? 0;
  let isDone = true;
  const isKnown = known_number !== null && changed.known_generation === generation;
  if (known_number !== null && !isKnown) forget(folder, known_number);
  const summary = loadListedSummary(folder, id);
  if (!summary) return true;
  const { updatedAt, experience = "workbench" } = summary;
  const workspace = experience === "workbench" ? summary.workspaceId : null;
  const session = isKnown
    ? known_number
    : Number(
        sql.run`INSERT INTO search.sessions (id, revision, generation, log_end, workspace_id, updated_at)
          VALUES (${id}, 0, ${generation}, 0, ${workspace}, ${updatedAt})`.lastInsertRowid,
      );
  if (workspace !== null) {
    indexSummary(folder, session, summary);
    for (const row of sql.iterate`SELECT sequence, log_offset,
        kind IN ('user-message', 'agent-message') AS is_message FROM main.workbench_history
      WHERE session_id = ${id} AND coalesce(log_offset, 0) >= ${isKnown ? changed.known_end : 0}
      ORDER BY log_offset`) {
      const [sequence, offset] = [Number(row.sequence), Number(row.log_offset)];
      if (offset > 0 && isOver()) {
        indexedEnd = offset;
        isDone = false;
        break;
      }
      const text = readSearchText(folder, id, sequence);
      indexEntry(folder, session, sequence, text, row.is_message === 1);
    }
  }
  // Another start may find a conversation mended, and then has to index it.
  const isLacking = isLeftOut(folder, id, generation);
  sql.run`UPDATE search.sessions SET revision = ${isDone && !isLacking ? changed.revision : 0},
    log_end = ${isLacking ? 0 : indexedEnd}, workspace_id = ${workspace}, updated_at = ${updatedAt}
    WHERE number = ${session}`;
  return isDone;
}

const listChanged = ({ sql }: SessionFolder): string[] =>
  sql.all`SELECT state.session_id AS id
    FROM main.workbench_history_state AS state LEFT JOIN search.sessions AS known ON known.id = state.session_id
    WHERE known.id IS NULL OR (known.revision, known.generation) IS NOT (state.revision, state.generation)
    ORDER BY (SELECT updated_at FROM main.workbench_sessions WHERE workbench_sessions.id = state.session_id)
      DESC`.map(({ id }) => String(id));

const findChanged = ({ sql }: SessionFolder, sessionId: string): ChangedSession | undefined =>
  sql.get`SELECT state.session_id AS id, state.revision, state.generation, state.log_end,
      known.number AS known_number, known.generation AS known_generation, known.log_end AS known_end
    FROM main.workbench_history_state AS state LEFT JOIN search.sessions AS known ON known.id = state.session_id
    WHERE state.session_id = ${sessionId}
      AND (known.id IS NULL OR (known.revision, known.generation) IS NOT (state.revision, state.generation))` as
    | ChangedSession
    | undefined;

/** What a step has left for the next, so that thousands of conversations are listed once and not in each. */
const remaining = new WeakMap<SessionFolder, string[]>();

/** Takes the conversations from the end of the list; gives false when the time is over. */
function indexSessions(folder: SessionFolder, ids: string[], isOver: () => boolean): boolean {
  if (ids.length > 0) assertRoom(folder);
  for (let id = ids.at(-1); id !== undefined; id = ids.at(-1)) {
    const changed = findChanged(folder, id);
    const isDamaged = changed && isLeftOut(folder, id, changed.generation) && changed.known_number !== null;
    if (changed && !isDamaged && (isOver() || !indexSession(folder, changed, isOver))) {
      remaining.set(folder, ids);
      return false;
    }
    ids.pop();
  }
  return true;
}

/** Brings the search index in step with the conversations; gives false when the time does not suffice. */
export function followChanges(folder: SessionFolder): boolean {
  lockSearchIndex(folder);
  const end = performance.now() + STEP_MS;
  const isOver = () => performance.now() > end;
  const earlier = remaining.get(folder) ?? [];
  // If this step fails, what it has done is undone, and has to be listed again.
  remaining.delete(folder);
  const isDone = indexSessions(folder, earlier, isOver) && indexSessions(folder, listChanged(folder), isOver);
  if (isDone) forgetDeleted(folder);
  return isDone;
}

export function forgetDeleted(folder: SessionFolder): void {
  for (const { number } of folder.sql.all`SELECT number FROM search.sessions
    WHERE id NOT IN (SELECT session_id FROM main.workbench_history_state)`) {
    forget(folder, Number(number));
  }
}
