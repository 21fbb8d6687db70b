import { CLOUD_SANDBOX_HEARTBEAT_MS } from "@corvane/client-sdk/cloud/sandbox.ts";

/** Another desktop may take a lease at any time, so only a very recent renewal vouches for it. */
const FRESH_MS = 5000;

/** Renews a task lease in the background, and on demand before it is used. */
export function createCloudSandboxLeaseGuard(
  renew: (signal: AbortSignal) => Promise<unknown>,
  report: (failure: unknown) => void,
) {
  const closed = new AbortController();
  let renewedAt = Date.now();
  let renewing: Promise<void> | undefined;

  const renewOnce = () =>
    (renewing ??= renew(closed.signal)
      .then(() => void (renewedAt = Date.now()))
      .finally(() => (renewing = undefined)));
  const timer = setInterval(
    () => void renewOnce().catch((failure: unknown) => closed.signal.aborted || report(failure)),
    CLOUD_SANDBOX_HEARTBEAT_MS,
  ).unref();

  return {
    ensureReady: async (): Promise<void> => {
      closed.signal.throwIfAborted();
      if (Date.now() - renewedAt >= FRESH_MS) await renewOnce();
    },
    close: async (): Promise<void> => {
      clearInterval(timer);
      closed.abort();
      await renewing?.catch(() => undefined);
    },
  };
}
