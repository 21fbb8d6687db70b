/** A message that may still become an echo of one of the `candidates`. */
interface Held {
  readonly pieces: string[];
  /** Of the pieces together, without leading blanks. */
  length: number;
  candidates: readonly string[];
}

type MessageState = "echo" | "passthrough" | Held;

/**
 * An agent reports the message that it was sent back, maybe in pieces, although the conversation has it
 * already. The filter knows such echoes by the texts that were sent, and lets all other messages pass.
 */
export class WorkbenchUserMessageEchoFilter {
  readonly #texts = new Set<string>();
  readonly #messages = new Map<string, MessageState>();
  readonly #restore: (text: string) => string | undefined;

  /** What the restore function gives is shown in the place of an echo. */
  constructor(restore: (text: string) => string | undefined = () => undefined) {
    this.#restore = restore;
  }

  remember(...texts: readonly string[]): void {
    for (const text of texts) this.#texts.add(text.trim());
  }

  clear(): void {
    this.#texts.clear();
    this.#messages.clear();
  }

  /** The text to show, or nothing while it may still become an echo and once it is one. */
  accept(text: string, messageId?: string): string | undefined {
    if (messageId === undefined) return this.#texts.has(text.trim()) ? this.#restore(text.trim()) : text;
    const state = this.#messages.get(messageId) ?? { pieces: [], length: 0, candidates: [...this.#texts] };
    if (state === "echo") return undefined;
    if (state === "passthrough") return text;
    // Only the new piece is compared: a pasted text of a megabyte comes back in thousands of them.
    const { length } = state;
    const piece = length === 0 ? text.trimStart() : text;
    const last = piece.trimEnd();
    const echoed = state.candidates.find(
      (sent) => sent.length === length + last.length && sent.startsWith(last, length),
    );
    if (echoed !== undefined) {
      this.#messages.set(messageId, "echo");
      return this.#restore(echoed);
    }
    state.pieces.push(text);
    state.length += piece.length;
    state.candidates = state.candidates.filter((sent) => sent.startsWith(piece, length));
    this.#messages.set(messageId, state.candidates.length > 0 ? state : "passthrough");
    return state.candidates.length > 0 ? undefined : state.pieces.join("");
  }
}
