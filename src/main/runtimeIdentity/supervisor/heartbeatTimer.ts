/*
 * Holds at most one scheduled callback and hands it the epoch under which it was armed.
 */
import type { ResolvedOptions } from "./options.ts";

/** The one pending heartbeat timer, and the epoch that disarms whatever a stop has overtaken. */
export class HeartbeatTimer {
  /** Consecutive transient failures. */
  failures = 0;
  #epoch = 0;
  #handle: unknown;
  readonly #options: ResolvedOptions;

  constructor(options: ResolvedOptions) {
    this.#options = options;
  }

  get epoch(): number {
    return this.#epoch;
  }

  get backoffDelay(): number {
    const { heartbeatBackoffMs: delays, heartbeatIntervalMs } = this.#options;
    // With the default delays, one failure gives 1000 ms, two give 3000, and four or more stay at
    // 30000. An empty list falls back to the normal interval.
    return delays[Math.min(Math.max(0, this.failures - 1), delays.length - 1)] ?? heartbeatIntervalMs;
  }

  arm(delayMs: number, fire: (epoch: number) => void): void {
    this.#cancel();
    const epoch = this.#epoch;
    this.#handle = this.#options.schedule(() => {
      this.#handle = undefined;
      fire(epoch);
    }, delayMs);
  }

  stop(): void {
    // Cancelling cannot reach a callback that has already fired.
    this.#epoch += 1;
    this.failures = 0;
    this.#cancel();
  }

  #cancel(): void {
    if (this.#handle !== undefined) this.#options.cancelScheduled(this.#handle);
    this.#handle = undefined;
  }
}
