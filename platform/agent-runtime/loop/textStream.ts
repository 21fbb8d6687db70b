import { Throttle } from "../protocol/throttle.ts";

const PAUSE_MS = 25;

/** Coalesces many small text chunks into fewer, larger ones. */
export class TextStream {
  readonly #throttle: Throttle;
  #gathered = "";

  constructor(send: (text: string) => void) {
    this.#throttle = new Throttle(PAUSE_MS, () => {
      send(this.#gathered);
      this.#gathered = "";
    });
  }

  push(text: string): void {
    this.#gathered += text;
    this.#throttle.trigger();
  }

  flush(): void {
    this.#throttle.flush();
  }
}
