/** Runs the callback immediately on the first trigger, then at most once per interval. */
export class Throttle {
  readonly #callback: () => void;
  readonly #intervalMs: number;
  #timer: NodeJS.Timeout | undefined;
  #isPending = false;

  constructor(intervalMs: number, callback: () => void) {
    this.#intervalMs = intervalMs;
    this.#callback = callback;
  }

  trigger(): void {
    this.#isPending = true;
    if (!this.#timer) this.flush();
  }

  /** Drops a pending trigger. */
  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isPending = false;
  }

  /** Runs the callback now if a trigger is pending. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#isPending) return;
    this.#isPending = false;
    this.#callback();
    this.#timer = setTimeout(() => this.flush(), this.#intervalMs);
  }
}
