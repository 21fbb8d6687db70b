const INITIAL_BYTES = 64 * 1024;

const encoder = new TextEncoder();

/** Builds a large text as UTF-8, which is much faster than joining a string of megabytes and encoding that. */
export class Utf8Writer {
  #bytes = new Uint8Array(INITIAL_BYTES);
  #length = 0;

  get length(): number {
    return this.#length;
  }

  write(text: string): void {
    const bytes = this.#reserve(3 * text.length);
    // Short ASCII texts are the rule, and a call to the encoder costs more than copying them.
    for (let index = 0; index < text.length; index += 1) {
      const code = text.charCodeAt(index);
      if (code > 0x7f || index > 64) {
        this.#length += encoder.encodeInto(text.slice(index), bytes.subarray(this.#length)).written;
        return;
      }
      bytes[this.#length++] = code;
    }
  }

  /** For a text that repeats, and is encoded only once. */
  writeEncoded(text: Uint8Array): void {
    this.#reserve(text.length).set(text, this.#length);
    this.#length += text.length;
  }

  /** Goes back to an earlier `length`. */
  truncate(length: number): void {
    this.#length = length;
  }

  /** Ends the writer. The result is the whole of its buffer. */
  finish(): Uint8Array<ArrayBuffer> {
    return new Uint8Array(this.#bytes.buffer.transfer(this.#length));
  }

  #reserve(count: number): Uint8Array {
    const needed = this.#length + count;
    if (needed > this.#bytes.length) this.#bytes = new Uint8Array(this.#bytes.buffer.transfer(2 * needed));
    return this.#bytes;
  }
}
