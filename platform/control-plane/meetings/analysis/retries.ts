import { wait } from "@corvane/client-sdk/async/retry.ts";
import {
  isLastingModelFailure,
  isPassingModelFailure,
} from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { ApiError } from "../../module.ts";

const QUICK_DELAYS_MS = [1000, 5000, 20_000];
const DELAY_MS = 60_000;
/** For about half an hour, as other work that nobody watches. */
const MAX_ATTEMPTS = 33;

const codeOf = (failure: unknown) => (failure instanceof ApiError ? failure.message : "");

/** Only people can mend it, such as a refused key. */
export const isLasting = (failure: unknown): boolean => isLastingModelFailure(codeOf(failure));

/** The model is busy or out of reach. */
export const isPassing = (failure: unknown): boolean => isPassingModelFailure(codeOf(failure));

interface RetriedWork {
  /** Does it, or throws. `count` is 1 for the first attempt, and after somebody has asked. */
  readonly attempt: (count: number) => Promise<void>;
  /** Whether it is worth a few quick attempts more. */
  readonly mayRetrySoon: (failure: unknown) => boolean;
  /** Has the meeting say why nothing came of it so far, and its owner hear of the last attempt. */
  readonly fail: (failure: unknown, isLast: boolean) => void;
  /** Whether it goes on waiting for its model after that. */
  readonly keepsRetrying: () => boolean;
}

/** Work on a meeting's recording, which its owner rarely watches. */
export class RetryingRun {
  readonly stop = new AbortController();
  #asked = new AbortController();
  #hasAdvanced = false;

  /** A part of it is done, where the next attempt goes on: a slow provider may need many for a long meeting. */
  advance(): void {
    this.#hasAdvanced = true;
  }

  /** Somebody wants another attempt at once. */
  retryNow(): void {
    this.#asked.abort();
  }

  async do({ attempt, mayRetrySoon, fail, keepsRetrying }: RetriedWork): Promise<void> {
    const { signal } = this.stop;
    for (let count = 1; !signal.aborted; count += 1) {
      try {
        return await attempt(count);
      } catch (failure) {
        if (signal.aborted) return;
        if (this.#hasAdvanced) count = 1;
        this.#hasAdvanced = false;
        const quick = mayRetrySoon(failure) ? QUICK_DELAYS_MS[count - 1] : undefined;
        if (quick === undefined) {
          const isLast = !isPassing(failure) || !keepsRetrying() || count >= MAX_ATTEMPTS;
          fail(failure, isLast);
          if (isLast) return;
        }
        if (await this.#wasAsked(quick ?? DELAY_MS)) count = 0;
      }
    }
  }

  /** Whether somebody has asked during the pause, which that ends. */
  async #wasAsked(pauseMs: number): Promise<boolean> {
    this.#asked = new AbortController();
    const signal = AbortSignal.any([this.stop.signal, this.#asked.signal]);
    await wait(pauseMs, signal).catch(() => undefined);
    return this.#asked.signal.aborted;
  }
}
