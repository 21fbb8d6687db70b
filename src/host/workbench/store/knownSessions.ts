import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { updateOf, type KnownSession, type SessionUpdate } from "./writing/updates.ts";

const MAXIMUM_SESSIONS = 16;
const MAXIMUM_ENTRIES = 100_000;

/**
 * The conversations that were read or written last, as the store has them. What comes to be saved mostly
 * consists of the same objects, so that detecting changes costs next to nothing, however long it is.
 */
export class KnownSessions {
  readonly #sessions = new Map<string, KnownSession>();

  /** Once the store has what the update says. Lists are kept here apart, for others may add to theirs. */
  keep({ session, hasOutputs, historyLength, changes, since }: SessionUpdate, revision: number): void {
    const { id } = session;
    const before = since === undefined ? undefined : this.#sessions.get(id);
    const history = before?.history ?? [];
    for (const { index, entry } of changes) history[index] = entry;
    history.length = historyLength;
    this.#sessions.delete(id);
    this.#sessions.set(id, {
      revision,
      history,
      outputs: hasOutputs ? session.outputs : before?.outputs,
    });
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

  updateOf(session: StoredWorkbenchSession): SessionUpdate {
    return updateOf(session, this.#sessions.get(session.id));
  }
}
