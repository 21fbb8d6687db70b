import { awakeMs } from "@corvane/client-sdk/async/sleep.ts";

/** How long has been recorded so far, without pauses and sleep. It stands still once stopped. */
export class RecordingClock {
  readonly #startedAt = awakeMs();
  #pausedMs = 0;
  #pausedAt: number | undefined;
  #stoppedAt: number | undefined;

  get paused(): boolean {
    return this.#pausedAt !== undefined;
  }

  elapsed(): number {
    const now = this.#stoppedAt ?? this.#pausedAt ?? awakeMs();
    return Math.max(0, Math.round(now - this.#startedAt - this.#pausedMs));
  }

  pause(): void {
    this.#pausedAt ??= awakeMs();
  }

  resume(): void {
    if (this.#pausedAt === undefined) return;
    this.#pausedMs += Math.max(0, awakeMs() - this.#pausedAt);
    this.#pausedAt = undefined;
  }

  /** As if the last pause had not been. */
  forgetPause(): void {
    this.#pausedAt = undefined;
  }

  stop(): void {
    this.#stoppedAt ??= this.#pausedAt ?? awakeMs();
  }
}
