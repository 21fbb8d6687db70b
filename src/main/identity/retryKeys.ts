import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";

/** Whoever asks again later wants another one. */
const RETRY_MS = 10 * 60_000;

/** Gives a request that is repeated after a lost response the same idempotency key. */
export function createRetryKeys() {
  const unconfirmed = new Map<string, { readonly key: string; readonly at: number }>();
  return async <Result>(
    request: readonly unknown[],
    send: (key: string) => Promise<Result>,
  ): Promise<Result> => {
    const name = JSON.stringify(request);
    const earlier = unconfirmed.get(name);
    unconfirmed.delete(name);
    const key = earlier && Date.now() - earlier.at < RETRY_MS ? earlier.key : crypto.randomUUID();
    try {
      return await send(key);
    } catch (failure) {
      if (isNetworkConnectionFailure(failure)) unconfirmed.set(name, { key, at: Date.now() });
      throw failure;
    }
  };
}
