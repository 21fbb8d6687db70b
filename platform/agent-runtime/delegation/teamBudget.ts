import { setAwakeTimeout } from "@corvane/client-sdk/async/sleep.ts";
import type { DelegationLimits } from "@corvane/client-sdk/agents/workers.ts";
import { costOfCall, type ModelPricing } from "@corvane/client-sdk/modelProviders/pricing.ts";
import type { Translate } from "../texts/messages.ts";

type CountedLimit = "maxTokens" | "maxToolCalls" | "maxCost";
/** The input tokens include those that the provider had cached. */
export type Spending = Readonly<
  Record<"inputTokens" | "outputTokens" | "toolCalls", number> & { cacheReadTokens: number | undefined }
>;

const DURATION = /^P(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?)?$/;

function durationMs(duration: string): number {
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] = DURATION.exec(duration) ?? [];
  return (((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000;
}

/** What everybody below a digital employee may spend together on one of its tasks. */
export class TeamBudget implements Disposable {
  readonly limits: DelegationLimits;
  /** Of the employee. */
  readonly depth: number;
  readonly #translate: Translate;
  readonly #exhausted = new AbortController();
  readonly #spent = { maxTokens: 0, maxToolCalls: 0, maxCost: 0 };
  #stopClock: (() => void) | undefined;

  constructor(limits: DelegationLimits, depth: number, translate: Translate) {
    this.limits = limits;
    this.depth = depth;
    this.#translate = translate;
  }

  /** Its reason tells the user which limit was reached. */
  get signal(): AbortSignal {
    return this.#exhausted.signal;
  }

  /** The time counts from the first dispatch. */
  startClock(): void {
    this.#stopClock ??= setAwakeTimeout(
      () => this.#exhaust("maxWallClock"),
      durationMs(this.limits.maxWallClock),
    );
  }

  charge(
    { inputTokens = 0, cacheReadTokens = 0, outputTokens = 0, toolCalls = 0 }: Partial<Spending>,
    prices: ModelPricing | undefined,
  ): void {
    this.#add("maxTokens", inputTokens + outputTokens);
    this.#add("maxToolCalls", toolCalls);
    if (this.limits.maxCost === 0) return;
    const tokens = { inputTokens: inputTokens - cacheReadTokens, cacheReadTokens, outputTokens };
    // Where people set the limit, they read which models have no price.
    this.#add("maxCost", costOfCall(tokens, prices)?.cost ?? 0);
  }

  #add(limit: CountedLimit, amount: number): void {
    this.#spent[limit] += amount;
    if (this.#spent[limit] > this.limits[limit]) this.#exhaust(limit);
  }

  #exhaust(limit: CountedLimit | "maxWallClock"): void {
    this.#exhausted.abort(new Error(this.#translate(limit)));
  }

  [Symbol.dispose](): void {
    this.#stopClock?.();
  }
}
