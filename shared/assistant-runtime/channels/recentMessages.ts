import type { ReceivedMessage } from "./bot.ts";

const MAX_MESSAGES = 200;

type Content = Pick<ReceivedMessage, "text" | "files">;

/** What was said lately, by the service's ids: a phone may quote it by that alone. */
export class RecentMessages {
  readonly #messages = new Map<string, Content>();

  keep(id: string, { text, files }: Content): void {
    if (!id) return;
    this.#messages.set(id, { text, files });
    const [oldest = id] = this.#messages.keys();
    if (this.#messages.size > MAX_MESSAGES) this.#messages.delete(oldest);
  }

  find(id: string): Content | undefined {
    return this.#messages.get(id);
  }
}
