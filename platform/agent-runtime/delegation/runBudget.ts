import type { DelegateRunBudget } from "@corvane/client-sdk/workbench/delegates.ts";
import type { Translate } from "../texts/messages.ts";

/** What a sub-agent itself may spend on one task. As in an execution, waiting for the user takes no time. */
export class RunBudget implements Disposable {
  readonly #maxCost: number;
  readonly #translate: Translate;
  readonly #exhausted = new AbortController();
  #cost = 0;
  #remainingMs: number;
  #runningSince = 0;
  #waits = 0;
  #clock: NodeJS.Timeout | undefined;

  constructor({ maxCost, maxDurationMs }: DelegateRunBudget, translate: Translate) {
    this.#maxCost = maxCost;
    this.#remainingMs = maxDurationMs;
    this.#translate = translate;
    this.#startClock();
  }

  get signal(): AbortSignal {
    return this.#exhausted.signal;
  }

  charge(cost: number): void {
    this.#cost += cost;
    if (this.#maxCost > 0 && this.#cost > this.#maxCost) this.#exhaust("runCostBudget");
  }

  async waitForUser<Result>(reply: Promise<Result>): Promise<Result> {
    if (this.#waits++ === 0) {
      clearTimeout(this.#clock);
      this.#remainingMs -= performance.now() - this.#runningSince;
    }
    try {
      return await reply;
    } finally {
      if (--this.#waits === 0) this.#startClock();
    }
  }

  #startClock(): void {
    this.#runningSince = performance.now();
    this.#clock = setTimeout(() => this.#exhaust("runTimeBudget"), Math.max(0, this.#remainingMs)).unref();
  }

  #exhaust(limit: "runCostBudget" | "runTimeBudget"): void {
    this.#exhausted.abort(new Error(this.#translate(limit)));
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#clock);
  }
}
