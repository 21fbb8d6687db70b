type MessageState = "echo" | "passthrough" | { readonly held: string };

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
    const state = this.#messages.get(messageId) ?? { held: "" };
    if (state === "echo") return undefined;
    if (state === "passthrough") return text;
    const joined = state.held + text;
    if (this.#texts.has(joined.trim())) {
      this.#messages.set(messageId, "echo");
      return this.#restore(joined.trim());
    }
    const start = joined.trimStart();
    const mayBecomeEcho = this.#texts.values().some((sent) => sent.startsWith(start));
    this.#messages.set(messageId, mayBecomeEcho ? { held: joined } : "passthrough");
    return mayBecomeEcho ? undefined : joined;
  }
}
