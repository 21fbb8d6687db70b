import { setTimeout as delay } from "node:timers/promises";
import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import { CLOUD_SANDBOX_HEARTBEAT_MS } from "@corvane/client-sdk/cloud/sandbox.ts";

/** Another desktop may take a lease at any time, so only a very recent renewal vouches for it. */
const FRESH_MS = 5000;
/** After a sleep, the network takes its time to come back. */
const WOKEN_DELAYS_MS = [0, 1000, 3000, 5000, 10_000];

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

  /** The lease has expired meanwhile, and the agent goes on at once. */
  async function renewAfterSleep(): Promise<void> {
    for (const wait of WOKEN_DELAYS_MS) {
      await delay(wait, undefined, { signal: closed.signal, ref: false });
      const isRenewed = await renewOnce().then(
        () => true,
        () => false,
      );
      if (isRenewed) return;
    }
  }
  const stopWaking = onSlept(() => void renewAfterSleep().catch(() => undefined));

  return {
    ensureReady: async (): Promise<void> => {
      closed.signal.throwIfAborted();
      if (Date.now() - renewedAt >= FRESH_MS) await renewOnce();
    },
    close: async (): Promise<void> => {
      clearInterval(timer);
      stopWaking();
      closed.abort();
      await renewing?.catch(() => undefined);
    },
  };
}
