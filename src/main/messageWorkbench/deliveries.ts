import { sleep } from "../../shared/async/sleep.ts";
import type { MessageWorkbenchSetup } from "./ports.ts";

const PAUSE_MS = 100;
/** A service may prolong its block for whoever keeps trying. */
const MAX_RETRY_MS = 15 * 60_000;

interface DeliveryRules<Message> extends Pick<MessageWorkbenchSetup, "report"> {
  readonly nameOf: (message: Message) => string;
  /** Sends what has changed, if anything has. */
  readonly deliver: (message: Message) => Promise<void>;
  /** Resolves to whether it is to be tried again. */
  readonly onFailure: (message: Message, failure: unknown) => Promise<boolean>;
  readonly firstRetryMs: number;
  /** Whether the other side has answered, so that a better connection changes nothing. */
  readonly isRefusal?: (failure: unknown) => boolean;
}

interface Retry {
  readonly delay: number;
  readonly isRefusal: boolean;
  /** Until it runs, nothing is sent. */
  timer: NodeJS.Timeout | undefined;
}

/** Tells those who wait for an answer how it is going. Bursts of changes become one delivery. */
export class Deliveries<Message> {
  readonly #rules: DeliveryRules<Message>;
  readonly #dirty = new Set<string>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #retries = new Map<string, Retry>();

  constructor(rules: DeliveryRules<Message>) {
    this.#rules = rules;
  }

  /** Once the connection is back, nothing needs to wait any longer. */
  hasten(message: Message): void {
    const retry = this.#retries.get(this.#rules.nameOf(message));
    if (!retry?.isRefusal) this.#endPause(retry);
    this.schedule(message);
  }

  /** What has been refused waits out its pause, whatever changes meanwhile. */
  schedule(message: Message): void {
    const name = this.#rules.nameOf(message);
    if (this.#retries.get(name)?.timer) return;
    this.#dirty.add(name);
    if (this.#running.has(name)) return;
    const running = this.#run(name, message).finally(() => {
      this.#running.delete(name);
      if (this.#dirty.has(name)) this.schedule(message);
    });
    this.#running.set(name, running);
  }

  /** Whether the other side has refused it for now. */
  isRefused(name: string): boolean {
    const retry = this.#retries.get(name);
    return retry?.timer !== undefined && retry.isRefusal;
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
      this.#retries.delete(name);
    } catch (failure) {
      this.#dirty.delete(name);
      const isWorthwhile = await onFailure(message, failure).catch((cause: unknown) => {
        report("MESSAGE_WORKBENCH_JOURNAL_FAILED", cause);
        return false;
      });
      if (isWorthwhile) this.#retryLater(name, message, this.#rules.isRefusal?.(failure) ?? false);
    }
  }

  #retryLater(name: string, message: Message, isRefusal: boolean): void {
    const previous = this.#retries.get(name);
    const delay = previous ? Math.min(previous.delay * 2, MAX_RETRY_MS) : this.#rules.firstRetryMs;
    const retry: Retry = { delay, isRefusal, timer: undefined };
    retry.timer = setTimeout(() => {
      this.#endPause(retry);
      this.schedule(message);
    }, delay).unref();
    this.#retries.set(name, retry);
  }

  #endPause(retry: Retry | undefined): void {
    clearTimeout(retry?.timer);
    if (retry) retry.timer = undefined;
  }
}
