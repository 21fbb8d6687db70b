import type { ContextEntry } from "./context.ts";

interface RetirementOwner {
  entries(): readonly ContextEntry[];
  isPaused(): boolean;
  /** Checked again after every wait: the entry may have been selected meanwhile. */
  canRetire(entry: ContextEntry): boolean;
  /** Stops the worker and forgets the entry, on the owner's queue. */
  retire(entry: ContextEntry): Promise<void>;
}

/**
 * Retires background contexts once their executions have ended. The network steps run outside the owner's
 * queue, so that an unreachable control plane never blocks the workspace on screen.
 */
export class BackgroundRetirement {
  readonly #owner: RetirementOwner;
  readonly #intervalMs: number;
  readonly #tasks = new Map<ContextEntry, Promise<void>>();
  #timer: NodeJS.Timeout | undefined;

  constructor(owner: RetirementOwner, intervalMs: number) {
    this.#owner = owner;
    this.#intervalMs = intervalMs;
  }

  /** Never fails. Must not be awaited on the owner's queue, which its last step waits for. */
  async pass(): Promise<void> {
    const retirable = this.#owner.entries().filter((entry) => this.#owner.canRetire(entry));
    await Promise.all(retirable.map((entry) => this.#tasks.get(entry) ?? this.#startTask(entry)));
  }

  schedule(): void {
    if (this.#timer || this.#owner.isPaused() || this.#owner.entries().length < 2) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      void this.pass().then(() => this.schedule());
    }, this.#intervalMs).unref();
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #startTask(entry: ContextEntry): Promise<void> {
    const task = this.#retireIfIdle(entry)
      // A failure stops nothing; the next pass retries.
      .catch(() => undefined)
      .finally(() => this.#tasks.delete(entry));
    this.#tasks.set(entry, task);
    return task;
  }

  async #retireIfIdle(entry: ContextEntry): Promise<void> {
    const { identity } = entry.context;
    const canRetire = () => this.#owner.canRetire(entry);
    if (!entry.quiesced) {
      const { state } = await identity.refreshRuntimeMetadata();
      entry.quiesced = state === "READY";
      if (!entry.quiesced || !canRetire()) return;
    }
    if (await identity.retireIfIdle(canRetire)) await this.#owner.retire(entry);
  }
}
