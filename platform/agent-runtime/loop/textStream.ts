const PAUSE_MS = 25;

/** Passes on a text that comes in many small pieces: the first at once, then what has gathered meanwhile. */
export class TextStream {
  readonly #send: (text: string) => void;
  #gathered = "";
  #pausing: NodeJS.Timeout | undefined;

  constructor(send: (text: string) => void) {
    this.#send = send;
  }

  push(text: string): void {
    this.#gathered += text;
    if (!this.#pausing) this.flush();
  }

  flush(): void {
    clearTimeout(this.#pausing);
    this.#pausing = undefined;
    if (!this.#gathered) return;
    this.#send(this.#gathered);
    this.#gathered = "";
    this.#pausing = setTimeout(() => {
      this.#pausing = undefined;
      this.flush();
    }, PAUSE_MS);
  }

  end(): void {
    this.flush();
    clearTimeout(this.#pausing);
  }
}
