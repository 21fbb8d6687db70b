const encoder = new TextEncoder();

/** Builds a large text as UTF-8, which is much faster than joining a string of megabytes and encoding that. */
export class Utf8Writer {
  readonly #parts: Uint8Array[] = [];
  #length = 0;

  get length(): number {
    return this.#length;
  }

  /** Best some thousand letters at once. Whether they fit: otherwise, nothing is written. */
  write(text: string, limit = Infinity): boolean {
    const part = encoder.encode(text);
    if (this.#length + part.length > limit) return false;
    this.#parts.push(part);
    this.#length += part.length;
    return true;
  }

  /** The result is the whole of its buffer. */
  finish(): Uint8Array<ArrayBuffer> {
    const bytes = new Uint8Array(this.#length);
    let length = 0;
    for (const part of this.#parts) {
      bytes.set(part, length);
      length += part.length;
    }
    return bytes;
  }
}
