import { present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

/** A session record without its history. */
export type SessionHead = Omit<StoredWorkbenchSession, "history">;

export interface SessionChange {
  /** A field set to `undefined` is removed. */
  readonly fields?: Partial<SessionHead>;
  /** Each replaces the entry with its sequence, or is appended. */
  readonly entries?: readonly StructuredHistoryEntry[];
  /** Pushes the entries to pages as history deltas. */
  readonly streamed?: true;
}

export const nextHistorySequence = (history: readonly StructuredHistoryEntry[]): number =>
  history.reduce((highest, { sequence }) => Math.max(highest, sequence), 0) + 1;

/**
 * The authoritative in-memory copy of a session.
 *
 * Entries and snapshots are immutable, but the history array is copy-on-write: it is copied only by the
 * first change after a snapshot. A streamed chunk thus costs the same however long the conversation is.
 */
export class LiveSession {
  #head: SessionHead;
  #history: readonly StructuredHistoryEntry[];
  /** `#history`, for as long as no snapshot shares it. */
  #unshared: StructuredHistoryEntry[] | undefined;
  #snapshot: StoredWorkbenchSession | undefined;
  #nextSequence: number;
  #historyRevision: number;

  constructor(record: StoredWorkbenchSession, historyRevision = 0) {
    const { history, ...head } = record;
    this.#head = head;
    this.#history = history;
    this.#snapshot = record;
    this.#nextSequence = nextHistorySequence(history);
    this.#historyRevision = historyRevision;
  }

  get head(): SessionHead {
    return this.#head;
  }

  /** Changes in place: use `snapshot()` for anything that is kept across an `await`. */
  get history(): readonly StructuredHistoryEntry[] {
    return this.#history;
  }

  get nextSequence(): number {
    return this.#nextSequence;
  }

  /** Counts the history changes made in this process. */
  get historyRevision(): number {
    return this.#historyRevision;
  }

  snapshot(): StoredWorkbenchSession {
    this.#unshared = undefined;
    return (this.#snapshot ??= { ...this.#head, history: this.#history });
  }

  apply({ fields, entries = [] }: SessionChange): void {
    this.#snapshot = undefined;
    if (fields) {
      const { updatedAt, remoteRecord } = this.#head;
      this.#head = present({ ...this.#head, ...fields });
      // Other devices take a change only for newer than the last one, whatever this clock says.
      if (!remoteRecord && this.#head.updatedAt < updatedAt)
        this.#head = { ...this.#head, updatedAt: updatedAt + 1 };
    }
    if (entries.length === 0) return;
    const history = (this.#unshared ??= [...this.#history]);
    this.#history = history;
    this.#historyRevision += 1;
    for (const entry of entries) {
      const isNew = entry.sequence >= this.#nextSequence;
      const index = isNew ? -1 : history.findLastIndex(({ sequence }) => sequence === entry.sequence);
      history[index < 0 ? history.length : index] = entry;
      if (isNew) this.#nextSequence = entry.sequence + 1;
    }
  }
}
