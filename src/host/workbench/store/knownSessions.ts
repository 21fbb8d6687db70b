import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
import type { SessionUpdate } from "./save.ts";

const MAXIMUM_SESSIONS = 16;
const MAXIMUM_ENTRIES = 100_000;

interface KnownSession extends Pick<StoredWorkbenchSession, "history" | "outputs"> {
  readonly revision: number;
}

/**
 * The conversations that were read or written last, as the store has them. What comes to be saved mostly
 * consists of the same objects, so that telling what changed costs next to nothing, however long it is.
 */
export class KnownSessions {
  readonly #sessions = new Map<string, KnownSession>();

  keep({ id, history, outputs }: StoredWorkbenchSession, revision: number): void {
    this.#sessions.delete(id);
    this.#sessions.set(id, { revision, history, outputs });
    let entries = 0;
    for (const [older, known] of [...this.#sessions].toReversed()) {
      entries += known.history.length;
      const isTooMuch = entries > MAXIMUM_ENTRIES || this.#sessions.size > MAXIMUM_SESSIONS;
      if (older !== id && isTooMuch) this.#sessions.delete(older);
    }
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  clear(): void {
    this.#sessions.clear();
  }

  /** All of the record that the store does not have yet. */
  changesOf(session: StoredWorkbenchSession): SessionUpdate {
    const { history, outputs } = session;
    const known = this.#sessions.get(session.id);
    const changes = [];
    for (let index = 0; index < history.length; index += 1) {
      const entry = history[index];
      if (entry && entry !== known?.history[index]) changes.push({ index, entry });
    }
    const hasOutputs = !known || outputs !== known.outputs;
    return {
      session: { ...session, history: [], outputs: hasOutputs ? outputs : undefined },
      historyLength: history.length,
      firstSequence: history[0]?.sequence,
      changes,
      hasOutputs,
      since: known?.revision,
    };
  }
}
