const BEGIN = "<think>";
const END = "</think>";

interface Receiver {
  onText(text: string): void;
  onThought(text: string): void;
}

/** Servers that know nothing of thoughts leave them in front of the model's answer, between tags. */
export class ThoughtTags {
  readonly #receiver: Receiver;
  #state: "start" | "thought" | "gap" | "answer" = "start";
  #held = "";
  /** What came before the answer, as it came. */
  opening = "";

  constructor(receiver: Receiver) {
    this.#receiver = receiver;
  }

  push(piece: string): void {
    if (this.#state === "answer") return this.#receiver.onText(piece);
    this.#held += piece;
    if (this.#state === "start") this.#readStart();
    if (this.#state === "thought") this.#readThought();
    if (this.#state === "gap") this.#readGap();
  }

  /** Releases what could still have become a tag. */
  end(): void {
    const held = this.#held;
    this.#held = "";
    if (held && this.#state === "start") this.#receiver.onText(held);
    if (held && this.#state === "thought") this.#receiver.onThought(held);
  }

  #readStart(): void {
    const text = this.#held.trimStart();
    if (text.startsWith(BEGIN)) {
      this.#state = "thought";
      this.opening = BEGIN;
      this.#held = text.slice(BEGIN.length);
    } else if (!BEGIN.startsWith(text)) {
      this.#answer(this.#held);
    }
  }

  #readThought(): void {
    const end = this.#held.indexOf(END);
    // The last characters may be half a tag.
    const length = end < 0 ? Math.max(this.#held.length - END.length, 0) : end;
    const thought = this.#held.slice(0, length);
    if (thought) this.#receiver.onThought(thought);
    this.opening += thought;
    this.#held = this.#held.slice(length);
    if (end < 0) return;
    this.opening += END;
    this.#held = this.#held.slice(END.length);
    this.#state = "gap";
  }

  #readGap(): void {
    const text = this.#held.trimStart();
    this.opening += this.#held.slice(0, this.#held.length - text.length);
    this.#held = text;
    if (text) this.#answer(text);
  }

  #answer(text: string): void {
    this.#state = "answer";
    this.#held = "";
    this.#receiver.onText(text);
  }
}
