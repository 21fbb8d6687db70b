import { setTimeout as sleep } from "node:timers/promises";
import type { MessageWorkbenchSetup } from "./ports.ts";

const PAUSE_MS = 100;
const MAX_RETRY_MS = 60_000;

interface DeliveryRules<Message> extends Pick<MessageWorkbenchSetup, "report"> {
  readonly nameOf: (message: Message) => string;
  /** Sends what has changed, if anything has. */
  readonly deliver: (message: Message) => Promise<void>;
  /** Resolves to whether it is to be tried again. */
  readonly onFailure: (message: Message, failure: unknown) => Promise<boolean>;
  readonly firstRetryMs: number;
}

/** Tells those who wait for an answer how it is going. Bursts of changes become one delivery. */
export class Deliveries<Message> {
  readonly #rules: DeliveryRules<Message>;
  readonly #dirty = new Set<string>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #retries = new Map<string, { readonly timer: NodeJS.Timeout; readonly delay: number }>();

  constructor(rules: DeliveryRules<Message>) {
    this.#rules = rules;
  }

  schedule(message: Message): void {
    const name = this.#rules.nameOf(message);
    this.#dirty.add(name);
    if (this.#running.has(name)) return;
    const running = this.#run(name, message).finally(() => {
      this.#running.delete(name);
      if (this.#dirty.has(name)) this.schedule(message);
    });
    this.#running.set(name, running);
  }

  /** Settles once nothing is being sent for the message. It never rejects. */
  async idle(name: string): Promise<void> {
    while (this.#running.has(name)) await this.#running.get(name);
  }

  dispose(): void {
    for (const { timer } of this.#retries.values()) clearTimeout(timer);
    this.#retries.clear();
  }

  async #run(name: string, message: Message): Promise<void> {
    const { deliver, onFailure, report } = this.#rules;
    try {
      while (this.#dirty.delete(name)) {
        await sleep(PAUSE_MS);
        await deliver(message);
      }
      clearTimeout(this.#retries.get(name)?.timer);
      this.#retries.delete(name);
    } catch (failure) {
      this.#dirty.delete(name);
      const isWorthwhile = await onFailure(message, failure).catch((cause: unknown) => {
        report("MESSAGE_WORKBENCH_JOURNAL_FAILED", cause);
        return false;
      });
      if (isWorthwhile) this.#retryLater(name, message);
    }
  }

  #retryLater(name: string, message: Message): void {
    const previous = this.#retries.get(name);
    clearTimeout(previous?.timer);
    const delay = previous ? Math.min(previous.delay * 2, MAX_RETRY_MS) : this.#rules.firstRetryMs;
    this.#retries.set(name, { delay, timer: setTimeout(() => this.schedule(message), delay).unref() });
  }
}
