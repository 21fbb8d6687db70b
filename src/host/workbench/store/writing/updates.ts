import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { HistoryChange } from "../log/format.ts";

/** A record on its way to the store, with as much of it as the store does not have yet. */
export interface SessionUpdate {
  /** With an empty history; without its outputs when these are as they were. */
  readonly session: StoredWorkbenchSession;
  readonly hasOutputs: boolean;
  readonly historyLength: number;
  /** Of the history's first entry. */
  readonly firstSequence: number | undefined;
  /** By their place in the record's history. */
  readonly changes: readonly HistoryChange[];
  /** The revision in which the store has all the rest; without one, the update is the whole record. */
  readonly since: number | undefined;
}

/** A record as the store has it, of the very objects that it was saved or loaded as. */
export interface KnownSession {
  readonly revision: number;
  readonly history: StructuredHistoryEntry[];
  readonly outputs: StoredWorkbenchSession["outputs"];
}

/** Runs with every save over all of the history, so it does nothing but look whether objects are the same. */
function changesOf(
  history: StoredWorkbenchSession["history"],
  before: StoredWorkbenchSession["history"],
): HistoryChange[] {
  const changed: number[] = [];
  const known = Math.min(history.length, before.length);
  for (let index = 0; index < known; index += 1) {
    if (history[index] !== before[index]) changed.push(index);
  }
  for (let index = known; index < history.length; index += 1) changed.push(index);
  return changed.map((index) => ({ index, entry: history[index] as StructuredHistoryEntry }));
}

function deepFreeze(value: unknown): void {
  if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return;
  for (const member of Object.values(Object.freeze(value))) deepFreeze(member);
}

/** Freezes the entries and outputs that it takes: a change in place would never be noticed, nor written. */
export function updateOf(session: StoredWorkbenchSession, known?: KnownSession): SessionUpdate {
  const { history, outputs } = session;
  const { outputs: _, ...rest } = session;
  const hasOutputs = !known || outputs !== known.outputs;
  const changes = changesOf(history, known?.history ?? []);
  for (const { entry } of changes) deepFreeze(entry);
  if (hasOutputs) deepFreeze(outputs);
  return {
    session: { ...(hasOutputs ? session : rest), history: [] },
    hasOutputs,
    historyLength: history.length,
    firstSequence: history[0]?.sequence,
    changes,
    since: known?.revision,
  };
}
