/**
 * Cuts a text that arrives in pieces into its lines. A line may be of any length: no piece is looked at
 * or copied twice.
 */
export class LineSplitter {
  /** The start of a line whose end has not come yet. */
  #begun = "";
  #text = "";
  #position = 0;

  append(text: string): void {
    this.#text = this.#position < this.#text.length ? this.#text.slice(this.#position) + text : text;
    this.#position = 0;
  }

  /** The next complete line without its end, or nothing until more arrives. */
  next(): string | undefined {
    const end = this.#text.indexOf("\n", this.#position);
    if (end < 0) {
      this.#begun += this.#text.slice(this.#position);
      this.#text = "";
      this.#position = 0;
      return undefined;
    }
    const line = this.#begun + this.#text.slice(this.#position, end);
    this.#begun = "";
    this.#position = end + 1;
    return line.endsWith("\r") ? line.slice(0, -1) : line;
  }

  /** What no line end has followed. */
  get rest(): string {
    return this.#begun + this.#text.slice(this.#position);
  }
}
