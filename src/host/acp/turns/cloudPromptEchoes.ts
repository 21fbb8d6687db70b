import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { WorkbenchUserMessageEchoFilter } from "../../../main/workbench/userMessageEchoFilter.ts";

interface SentPrompt {
  readonly prompt: string;
  readonly count: number;
}

/**
 * Agents in the cloud get instructions with every prompt. When they report the prompt back, people see
 * their own words only.
 */
export class CloudPromptEchoes {
  readonly #sent = new Map<string, SentPrompt>();
  readonly #filter = new WorkbenchUserMessageEchoFilter((text) => this.#take(text));

  remember(sentText: string, prompt: string): void {
    const key = sentText.trim();
    this.#sent.set(key, { prompt, count: (this.#sent.get(key)?.count ?? 0) + 1 });
    this.#filter.remember(key);
  }

  /** Each sending is restored once. */
  #take(text: string): string | undefined {
    const sent = this.#sent.get(text);
    if (!sent) return undefined;
    if (sent.count === 1) this.#sent.delete(text);
    else this.#sent.set(text, { ...sent, count: sent.count - 1 });
    return sent.prompt;
  }

  /** The update as people see it, or nothing when they don't. */
  restore(update: SessionUpdate): SessionUpdate | undefined {
    if (update.kind !== "user-message") return update;
    const text = this.#filter.accept(update.text, update.messageId);
    return text === undefined ? undefined : { ...update, text };
  }

  clear(): void {
    this.#sent.clear();
    this.#filter.clear();
  }
}
