import { Pulse } from "../protocol/pulse.ts";

const PAUSE_MS = 25;

/** Passes on a text that comes in many small pieces, in fewer and larger ones. */
export class TextStream {
  readonly #pulse: Pulse;
  #gathered = "";

  constructor(send: (text: string) => void) {
    this.#pulse = new Pulse(PAUSE_MS, () => {
      send(this.#gathered);
      this.#gathered = "";
    });
  }

  push(text: string): void {
    this.#gathered += text;
    this.#pulse.beat();
  }

  flush(): void {
    this.#pulse.flush();
  }
}
