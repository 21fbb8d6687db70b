/*
 * Remembers the latest cursor in memory and writes it to a store with a delay. load comes before
 * the first set, since it overwrites the value, and flush writes at once what still waits for the
 * timer.
 */
import type { WorkbenchOwnerScope } from "../../identity/sessionScope.ts";

export interface RealtimeCursorStore {
  load(scope: string): Promise<string | undefined>;
  save(scope: string, cursor: string): Promise<void>;
  clear(scope: string): Promise<void>;
}

/** Names a member's cursor in one workspace. */
export const cursorScope = ({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): string =>
  `v1:${tenantId}:${workspaceId}:${actorId}`;

const SAVE_DELAY_MS = 1000;

/** Where a connection resumes. Storage is best effort: an older cursor only replays more. */
export class ResumeCursor {
  readonly #store: RealtimeCursorStore;
  readonly #scope: string;
  #value: string | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #writing: Promise<void> | undefined;

  constructor(store: RealtimeCursorStore, scope: string) {
    this.#store = store;
    this.#scope = scope;
  }

  get value(): string | undefined {
    return this.#value;
  }

  async load(): Promise<void> {
    // A failed read counts as no stored cursor, so connecting goes ahead.
    this.#value = await this.#store.load(this.#scope).catch(() => undefined);
  }

  set(value: string | undefined): void {
    if (value === this.#value) return;
    this.#value = value;
    // A running timer isn't restarted, so a steady flow of events still saves about once a second,
    // each time with the newest value.
    this.#timer ??= setTimeout(() => void this.flush(), SAVE_DELAY_MS);
  }

  async flush(): Promise<void> {
    if (this.#timer !== undefined) {
      clearTimeout(this.#timer);
      this.#timer = undefined;
      const value = this.#value;
      const write =
        value === undefined ? this.#store.clear(this.#scope) : this.#store.save(this.#scope, value);
      this.#writing = write.catch(() => undefined);
    }
    // With no timer pending, this still waits for a write begun earlier.
    await this.#writing;
  }
}
