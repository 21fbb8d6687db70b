/*
 * Reads one page of a conversation's history from the index, so that the log need not be read for
 * it. A request first becomes a window of sequences, which may be widened to whole turns; then the
 * rows of those sequences are loaded, parsed and given their clarification contexts. Sequences
 * address entries, while positions in the history decide the order of most pages and whether more
 * lies before or after. On request the page also gets a navigation over the user's messages and
 * the entries that a view of a squad needs.
 */
import { attachWorkbenchClarificationContexts } from "@corvane/client-sdk/workbench/clarifications.ts";
import { workbenchSquadHistoryContext } from "@corvane/client-sdk/workbench/squads.ts";
import { parseStructuredHistoryEntry } from "../../../../main/workbench/sessions/historyEntries.ts";
import {
  MAXIMUM_SUMMARY,
  spreadAnchors,
  validateWorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPaging.ts";
import type { StructuredHistoryEntry, UserMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchHistoryNavigation,
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { SessionFolder } from "../folder.ts";
import { projectionState } from "../index/projection.ts";
import { indexRow } from "../index/summaries.ts";
import { LOG_CORRUPT } from "../log/format.ts";
import { previousClarificationBoundary } from "../writing/clarifications.ts";

/** From one sequence to another, both included. */
interface Range {
  readonly first: number;
  readonly last: number;
}

const sequencesOf = (rows: readonly Record<string, unknown>[]) =>
  rows.map(({ sequence }) => Number(sequence));

/**
 * Nearest first, so descending; the end itself is left out.
 */
function sequencesBelow({ sql }: SessionFolder, sessionId: string, limit: number, end: number): number[] {
  return sequencesOf(sql.all`SELECT sequence FROM workbench_history
    WHERE session_id = ${sessionId} AND sequence < ${end} ORDER BY sequence DESC LIMIT ${limit}`);
}

function sequencesAbove({ sql }: SessionFolder, sessionId: string, limit: number, start: number): number[] {
  return sequencesOf(sql.all`SELECT sequence FROM workbench_history
    WHERE session_id = ${sessionId} AND sequence > ${start} ORDER BY sequence LIMIT ${limit}`);
}

/** The sequences of a page's entries. Their order in the history need not be that of their sequences. */
function findWindow(
  folder: SessionFolder,
  sessionId: string,
  limit: number,
  { aroundSequence, afterSequence, beforeSequence = Infinity }: WorkbenchHistoryPageRequest,
): number[] {
  // Either side is asked for the full limit, since the other may have too few. With sequences 1 to
  // 10, a limit of 3 and 5 in the middle, the candidates are 5, 4, 3 and 6, 7, 8, of which 5, 4
  // and 6 remain. At equal distance the lower sequence wins.
  if (aroundSequence !== undefined) {
    const distance = (sequence: number) => Math.abs(sequence - aroundSequence);
    return [
      ...sequencesBelow(folder, sessionId, limit, aroundSequence + 1),
      ...sequencesAbove(folder, sessionId, limit, aroundSequence),
    ]
      .sort((one, other) => distance(one) - distance(other) || one - other)
      .slice(0, limit);
  }
  // Reading on goes by sequence. Without this bound, the page is taken from the end of the history
  // by position, and Infinity lets every sequence through if no upper bound is given either.
  if (afterSequence !== undefined) return sequencesAbove(folder, sessionId, limit, afterSequence);
  // The plus keeps SQLite on the index of positions, so that it sorts nothing.
  return sequencesOf(folder.sql.all`SELECT sequence FROM workbench_history
    WHERE session_id = ${sessionId} AND +sequence < ${beforeSequence} ORDER BY history_index DESC LIMIT ${limit}`);
}

/** From the message that began the first turn to the last entry before the next turn. */
function wholeTurns(
  { sql }: SessionFolder,
  sessionId: string,
  { first, last }: Range,
  { afterSequence = 0, beforeSequence = Infinity }: WorkbenchHistoryPageRequest,
): Range {
  // With user messages at 1, 5 and 9, a window from 6 to 7 becomes 5 to 8. Every user message
  // counts as a beginning here, a steering one too.
  const begin = sql.get`SELECT max(sequence) AS sequence FROM workbench_history
    WHERE session_id = ${sessionId} AND kind = 'user-message' AND sequence <= ${first}`;
  const next = sql.get`SELECT min(sequence) AS sequence FROM workbench_history
    WHERE session_id = ${sessionId} AND kind = 'user-message' AND sequence > ${last}`;
  // The request's own bounds still hold, even if they cut a turn: after 5, the range above starts
  // at 6. An aggregate over no rows gives null, hence the fallbacks; the safe integer keeps the
  // upper end finite when no turn follows.
  return {
    first: Math.max(Number(begin?.sequence ?? 0), afterSequence + 1),
    last: Math.min(Number(next?.sequence ?? Infinity), beforeSequence, Number.MAX_SAFE_INTEGER) - 1,
  };
}

function readRows(
  folder: SessionFolder,
  sessionId: string,
  limit: number,
  request: WorkbenchHistoryPageRequest,
) {
  const { sql } = folder;
  const sequences = findWindow(folder, sessionId, limit, request);
  // Math.min and Math.max of nothing would give an infinite window below.
  if (sequences.length === 0) return [];
  // A range takes in whatever lies between its ends, so such a page can hold more entries than the
  // limit.
  if (request.completeTurns) {
    const window = { first: Math.min(...sequences), last: Math.max(...sequences) };
    const { first, last } = wholeTurns(folder, sessionId, window, request);
    return sql.all`SELECT history_index, entry_json FROM workbench_effective_history
      WHERE session_id = ${sessionId} AND sequence BETWEEN ${first} AND ${last} ORDER BY sequence`;
  }
  const rows = sql.all`SELECT history_index, entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence IN (SELECT value FROM json_each(${JSON.stringify(sequences)}))
    ORDER BY sequence`;
  // A page that reads on stays in the order of sequences, the one it was selected by. The others
  // go back to the order of the history.
  if (request.afterSequence !== undefined) return rows;
  return rows.sort((one, other) => Number(one.history_index) - Number(other.history_index));
}

const parseProjectedHistoryEntry = (text: unknown): StructuredHistoryEntry =>
  parseStructuredHistoryEntry(JSON.parse(String(text)));

/**
 * A sequence without an entry fails in JSON.parse, because the text "undefined" isn't JSON.
 */
function readEntry({ sql }: SessionFolder, sessionId: string, sequence: number): StructuredHistoryEntry {
  const row = sql.get`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence = ${sequence}`;
  return parseProjectedHistoryEntry(row?.entry_json);
}

function navigationOf(folder: SessionFolder, sessionId: string): WorkbenchHistoryNavigation {
  const { sql } = folder;
  // Zero stands for a conversation without entries.
  const [firstSequence = 0] = sequencesAbove(folder, sessionId, 1, 0);
  const [lastSequence = 0] = sequencesBelow(folder, sessionId, 1, Number.MAX_SAFE_INTEGER);
  // One row holds all sequences as a JSON array, which is [] if there are no messages.
  const messages = sql.get`SELECT json_group_array(sequence ORDER BY sequence) AS sequences FROM workbench_history
    WHERE session_id = ${sessionId} AND kind = 'user-message'`;
  const turns = spreadAnchors(JSON.parse(String(messages?.sequences)) as number[]).map((sequence) => {
    const { at, text } = readEntry(folder, sessionId, sequence) as UserMessageEntry;
    // A character takes at most two UTF-16 units, so twice the maximum is enough to cut from, and
    // a long message needn't be split up whole. Should the first cut halve a pair, that half lies
    // behind the maximum and is dropped by the second.
    const summary = Array.from(text.slice(0, 2 * MAXIMUM_SUMMARY))
      .slice(0, MAXIMUM_SUMMARY)
      .join("");
    return { sequence, at, summary };
  });
  return { firstSequence, lastSequence, turns };
}

/** Only what a squad's work is selected by: what tools gave back can be long. */
function withoutResults(entry: StructuredHistoryEntry): StructuredHistoryEntry {
  if (entry.kind !== "tool") return entry;
  // The copy lacks these fields only for the selection; squadContextOf reads the chosen entries
  // again in full.
  const { input: _, output: __, content: ___, ...toolCall } = entry.toolCall;
  return { ...entry, toolCall };
}

/** What the view of a squad at work shows of the latest turn, which may be long itself. */
function squadContextOf(folder: SessionFolder, sessionId: string): StructuredHistoryEntry[] {
  const { sql } = folder;
  // Unlike in wholeTurns, a steering message doesn't begin a turn here. Without any beginning, the
  // whole history is read.
  const begin = sql.get`SELECT sequence FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND kind = 'user-message'
      AND NOT workbench_is_steering(entry_json ->> '$.messageId')
    ORDER BY sequence DESC LIMIT 1`;
  const turn: StructuredHistoryEntry[] = [];
  // Row by row, so that the long results needn't all be in memory together.
  for (const { entry_json } of sql.iterate`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence >= ${Number(begin?.sequence ?? 0)} ORDER BY sequence`) {
    turn.push(withoutResults(JSON.parse(String(entry_json))));
  }
  return workbenchSquadHistoryContext(turn).map(({ sequence }) => readEntry(folder, sessionId, sequence));
}

/** A part of a conversation, read without the rest. It is empty for a conversation that isn't there. */
export function historyPage(
  folder: SessionFolder,
  sessionId: string,
  request: WorkbenchHistoryPageRequest = {},
): WorkbenchHistoryPage {
  const limit = validateWorkbenchHistoryPageRequest(request);
  const { sql } = folder;
  const newest = sql.get`SELECT max(history_index) AS position FROM workbench_history
    WHERE session_id = ${sessionId}`;
  // Positions count from 0: a newest position of 41 makes 42 entries, and none makes 0.
  const total = Number(newest?.position ?? -1) + 1;
  // One that is only listed has a damaged log, and is not empty.
  if (total === 0 && indexRow(folder, sessionId) && !projectionState(folder, sessionId)) {
    throw new Error(LOG_CORRUPT);
  }
  const rows = readRows(folder, sessionId, limit, request);
  const entries = attachWorkbenchClarificationContexts(
    rows.map(({ entry_json }) => parseProjectedHistoryEntry(entry_json)),
    (sequence) => previousClarificationBoundary(folder, sessionId, sequence),
  );
  // Of 10 entries, a page at positions 4 to 7 has more on both sides, as 4 > 0 and 7 < 9. For an
  // empty page the fallbacks make both false, and the two sequences are left out.
  const page = {
    entries,
    hasMoreBefore: Number(rows[0]?.history_index ?? 0) > 0,
    hasMoreAfter: Number(rows.at(-1)?.history_index ?? total) < total - 1,
    total,
    ...(entries[0] && { oldestSequence: entries[0].sequence, newestSequence: entries.at(-1)?.sequence ?? 0 }),
  };
  // Navigation takes several further queries, so it is made only when asked for.
  if (!request.includeNavigation || total === 0) return page;
  const squadContext = squadContextOf(folder, sessionId);
  return {
    ...page,
    ...(squadContext.length > 0 ? { squadContext } : {}),
    navigation: navigationOf(folder, sessionId),
  };
}
