/*
 * Puts back the link between a user's message and the question it answers when history changes are
 * about to be stored without it. Messages first regain the context that the store holds for their
 * sequence. The changes are then cut into gapless runs, and each run goes to the SDK together with
 * a lookup for the nearest boundary before a given sequence. That lookup weighs the stored history
 * against the changes themselves, so it never answers with a stored entry that the changes
 * replace.
 */
import {
  attachWorkbenchClarificationContexts,
  isWorkbenchClarification,
} from "@corvane/client-sdk/workbench/clarifications.ts";
import type { StructuredHistoryEntry, UserMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { SessionFolder } from "../folder.ts";
import type { HistoryChange } from "../log/format.ts";

const isBoundary = (entry: StructuredHistoryEntry) =>
  entry.kind === "user-message" || (entry.kind === "tool" && isWorkbenchClarification(entry.toolCall));

/** The nearest stored user message or question of the agent before a sequence. */
export function previousClarificationBoundary(
  { sql }: SessionFolder,
  sessionId: string,
  sequence: number,
): StructuredHistoryEntry | undefined {
  // The kind column can't tell a question from other tool calls, so the rows are walked from the
  // newest down and parsed one by one until a boundary turns up.
  const rows = sql.iterate`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence < ${sequence} AND kind IN ('user-message', 'tool')
    ORDER BY sequence DESC`;
  for (const { entry_json } of rows) {
    const entry = JSON.parse(String(entry_json)) as StructuredHistoryEntry;
    if (isBoundary(entry)) return entry;
  }
  return undefined;
}

function storedContext({ sql }: SessionFolder, sessionId: string, sequence: number) {
  const row = sql.get`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence = ${sequence} AND kind = 'user-message'`;
  return row && (JSON.parse(String(row.entry_json)) as UserMessageEntry).clarificationContext;
}

/** Changes that follow each other in the history without a gap. */
function runsOf(changes: readonly HistoryChange[]): HistoryChange[][] {
  // Indexes 3, 4, 7 give the runs [3, 4] and [7]; no changes give no runs.
  const runs: HistoryChange[][] = [];
  for (const change of changes) {
    const run = runs.at(-1);
    if (run && run.at(-1)?.index === change.index - 1) run.push(change);
    else runs.push([change]);
  }
  return runs;
}

/**
 * Gives the messages among the changes the questions that they answer, as far as the store knows them:
 * a record that was read in part, or by an older release, comes back without.
 */
export function keepClarifications(
  folder: SessionFolder,
  sessionId: string,
  changes: readonly HistoryChange[],
): HistoryChange[] {
  const kept = changes.map(({ index, entry }) => {
    // A context that came with the message wins over the stored one.
    if (entry.kind !== "user-message" || entry.clarificationContext) return { index, entry };
    const clarificationContext = storedContext(folder, sessionId, entry.sequence);
    return { index, entry: clarificationContext ? { ...entry, clarificationContext } : entry };
  });
  const changed = new Map(kept.map(({ entry }) => [entry.sequence, entry]));

  const findBoundary = (sequence: number): StructuredHistoryEntry | undefined => {
    let stored = previousClarificationBoundary(folder, sessionId, sequence);
    // A stored entry that is being changed is outdated, so the search goes on below it. With
    // stored boundaries 4 and 7, a lookup before 9 and a change to 7, this ends at 4; the new 7 is
    // then taken if it's still a boundary, otherwise 4.
    while (stored && changed.has(stored.sequence)) {
      stored = previousClarificationBoundary(folder, sessionId, stored.sequence);
    }
    const isNearer = (entry: StructuredHistoryEntry) =>
      entry.sequence < sequence && entry.sequence > (stored?.sequence ?? 0) && isBoundary(entry);
    return kept.findLast(({ entry }) => isNearer(entry))?.entry ?? stored;
  };

  // Entries on both sides of a gap aren't neighbours, so they mustn't be handed over as one
  // stretch of history.
  return runsOf(kept).flatMap((run) => {
    const entries = attachWorkbenchClarificationContexts(
      run.map(({ entry }) => entry),
      findBoundary,
    );
    return run.map(({ index }, at) => ({ index, entry: entries[at] as StructuredHistoryEntry }));
  });
}
