import { awakeMs, setAwakeTimeout } from "@corvane/client-sdk/async/sleep.ts";
import type { DelegateRunBudget } from "@corvane/client-sdk/workbench/delegates.ts";
import type { Translate } from "../texts/messages.ts";

/**
 * How long a sub-agent itself may work on one task. As in an execution, waiting for the user takes no time. What it may
 * cost is up to the control plane, which refuses its next call.
 */
export class RunBudget implements Disposable {
  readonly #translate: Translate;
  readonly #exhausted = new AbortController();
  #remainingMs: number;
  #runningSince = 0;
  #waits = 0;
  #stopClock = (): void => {};

  constructor({ maxDurationMs }: DelegateRunBudget, translate: Translate) {
    this.#remainingMs = maxDurationMs;
    this.#translate = translate;
    this.#startClock();
  }

  get signal(): AbortSignal {
    return this.#exhausted.signal;
  }

  async waitForUser<Result>(reply: Promise<Result>): Promise<Result> {
    if (this.#waits++ === 0) {
      this.#stopClock();
      this.#remainingMs -= awakeMs() - this.#runningSince;
    }
    try {
      return await reply;
    } finally {
      if (--this.#waits === 0) this.#startClock();
    }
  }

  #startClock(): void {
    this.#runningSince = awakeMs();
    const exhaust = () => this.#exhausted.abort(new Error(this.#translate("runTimeBudget")));
    this.#stopClock = setAwakeTimeout(exhaust, this.#remainingMs);
  }

  [Symbol.dispose](): void {
    this.#stopClock();
  }
}
