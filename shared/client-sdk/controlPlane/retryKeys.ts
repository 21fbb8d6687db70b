/** Whoever asks again later wants another one. */
const RETRY_MS = 10 * 60_000;

/**
 * Gives a request the idempotency key of the same request that is still running, or that has failed: the server
 * may have carried it out and its response been lost. It runs what has failed there once more.
 */
export function createRetryKeys() {
  const unconfirmed = new Map<string, { readonly key: string; until: number }>();
  return async <Result>(request: string, send: (key: string) => Promise<Result>): Promise<Result> => {
    for (const [earlier, { until }] of unconfirmed) if (until < Date.now()) unconfirmed.delete(earlier);
    const attempt = unconfirmed.get(request) ?? { key: crypto.randomUUID(), until: Infinity };
    unconfirmed.set(request, attempt);
    try {
      const result = await send(attempt.key);
      if (unconfirmed.get(request) === attempt) unconfirmed.delete(request);
      return result;
    } catch (failure) {
      attempt.until = Date.now() + RETRY_MS;
      unconfirmed.set(request, attempt);
      throw failure;
    }
  };
}
