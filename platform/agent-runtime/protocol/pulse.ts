/** Tells of news at once, and of what comes soon after it together. */
export class Pulse {
  readonly #tell: () => void;
  readonly #pauseMs: number;
  #pausing: NodeJS.Timeout | undefined;
  #hasNews = false;

  constructor(pauseMs: number, tell: () => void) {
    this.#pauseMs = pauseMs;
    this.#tell = tell;
  }

  beat(): void {
    this.#hasNews = true;
    if (!this.#pausing) this.flush();
  }

  /** Tells what is still untold. */
  flush(): void {
    clearTimeout(this.#pausing);
    this.#pausing = undefined;
    if (!this.#hasNews) return;
    this.#hasNews = false;
    this.#tell();
    this.#pausing = setTimeout(() => this.flush(), this.#pauseMs);
  }
}
