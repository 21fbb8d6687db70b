import type { StoredWorkbenchSession } from "../../../../shared/workbench/sessions.ts";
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
export interface KnownSession extends Pick<StoredWorkbenchSession, "history" | "outputs"> {
  readonly revision: number;
}

/** Runs with every save over all of the history, so it does nothing but look whether objects are the same. */
function changesOf(
  history: StoredWorkbenchSession["history"],
  before: StoredWorkbenchSession["history"],
): HistoryChange[] {
  const changes: HistoryChange[] = [];
  for (let index = 0; index < history.length; index += 1) {
    const entry = history[index];
    if (entry !== before[index] && entry !== undefined) changes.push({ index, entry });
  }
  return changes;
}

export function updateOf(session: StoredWorkbenchSession, known?: KnownSession): SessionUpdate {
  const { history, outputs } = session;
  const { outputs: _, ...rest } = session;
  const hasOutputs = !known || outputs !== known.outputs;
  return {
    session: { ...(hasOutputs ? session : rest), history: [] },
    hasOutputs,
    historyLength: history.length,
    firstSequence: history[0]?.sequence,
    changes: changesOf(history, known?.history ?? []),
    since: known?.revision,
  };
}
