import type { WorkbenchSessionStore } from "../sessionStore.ts";
import type { LiveSession } from "./liveSession.ts";

export const WORKBENCH_SESSION_WRITE_INTERVAL_MS = 800;

interface WriteState {
  /** Has changes that the store has not been handed yet. */
  pending?: LiveSession;
  timer?: NodeJS.Timeout;
  /** The tail of the save chain; never rejects. */
  saving?: Promise<void>;
  /** Kept until a save succeeds. Meanwhile only an explicit flush writes. */
  failure?: { readonly cause: unknown };
}

const ignore = () => undefined;

/** Batches the saves of each session, and never lets two of them overlap. */
export class WriteBehind {
  readonly #store: WorkbenchSessionStore;
  readonly #states = new Map<string, WriteState>();

  constructor(store: WorkbenchSessionStore) {
    this.#store = store;
  }

  schedule(session: LiveSession): void {
    const { id } = session.head;
    const state = this.#states.get(id) ?? {};
    this.#states.set(id, state);
    state.pending = session;
    if (state.failure) return;
    state.timer ??= setTimeout(
      () => void this.flush(id).catch(ignore),
      WORKBENCH_SESSION_WRITE_INTERVAL_MS,
    ).unref();
  }

  /** Resolves once the store holds every change scheduled so far. */
  async flush(sessionId: string): Promise<void> {
    const state = this.#states.get(sessionId);
    if (!state) return;
    clearTimeout(state.timer);
    state.timer = undefined;
    const { pending } = state;
    if (!pending) {
      await state.saving;
      if (state.failure) throw state.failure.cause;
      return;
    }
    state.pending = undefined;
    const save = this.#save(state, pending);
    const tail = save.catch(ignore);
    state.saving = tail;
    await save;
    const isIdle = state.saving === tail && !state.pending;
    if (isIdle && this.#states.get(sessionId) === state) this.#states.delete(sessionId);
  }

  async flushAll(): Promise<void> {
    const results = await Promise.allSettled([...this.#states.keys()].map((id) => this.flush(id)));
    const failed = results.find((result) => result.status === "rejected");
    if (failed) throw failed.reason;
  }

  /** Drops what is pending. Resolves when the save in flight, if any, has ended. */
  async discard(sessionId: string): Promise<void> {
    const state = this.#states.get(sessionId);
    clearTimeout(state?.timer);
    this.#states.delete(sessionId);
    await state?.saving;
  }

  async #save(state: WriteState, session: LiveSession): Promise<void> {
    const record = session.snapshot();
    await state.saving;
    if (this.#states.get(record.id) !== state) return;
    try {
      await this.#store.save(record);
      state.failure = undefined;
    } catch (cause) {
      state.pending ??= session;
      state.failure = { cause };
      throw cause;
    }
  }
}
