import { failureChain, failureField, failureText } from "../errors/failures.ts";
import { isProxyConnectionFailure } from "../errors/proxyFailure.ts";

const DELAYS_MS = [500, 1500];

const transientStatuses = new Set<unknown>([408, 425, 429, 500, 502, 503, 504]);
const CONNECTION_FAILURE =
  /^(?:net::ERR_|ECONN|ENET|EHOSTUNREACH|EPIPE|ETIMEDOUT|EAI_AGAIN|UND_ERR_)|fetch failed|failed to fetch|network error/i;

/** Whether a read may well succeed a moment later. */
export function isTransientReadFailure(failure: unknown): boolean {
  const chain = failureChain(failure);
  const status = chain.map((each) => failureField(each, "status")).find((value) => value !== undefined);
  if (status !== undefined) return transientStatuses.has(status);
  return (
    isProxyConnectionFailure(failure) ||
    chain.some(
      (each) => failureField(each, "name") === "TimeoutError" || CONNECTION_FAILURE.test(failureText(each)),
    )
  );
}

/** Resolves after the delay, or fails with the signal's reason. */
export async function wait(delayMs: number, signal: AbortSignal | undefined): Promise<void> {
  // It doesn't tell of its end a second time.
  signal?.throwIfAborted();
  await new Promise<void>((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", stop);
      resolve();
    }, delayMs);
    signal?.addEventListener("abort", stop, { once: true });
  });
}

/** Runs a read that nobody waits for at most three times, or as often as there are delays. */
export async function retryBackgroundRead<Result>(
  operation: () => Promise<Result>,
  signal?: AbortSignal,
  mayRetry: (failure: unknown) => boolean = isTransientReadFailure,
  delaysMs: readonly number[] = DELAYS_MS,
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    signal?.throwIfAborted();
    try {
      const result = await operation();
      signal?.throwIfAborted();
      return result;
    } catch (failure) {
      signal?.throwIfAborted();
      const delay = delaysMs[attempt];
      if (delay === undefined || !mayRetry(failure)) throw failure;
      await wait(delay, signal);
    }
  }
}
