import { oncePerBurst } from "../async/oncePerInterval.ts";

const COALESCE_MS = 120;

interface RefreshOptions {
  readonly load: () => Promise<void>;
  /** Only gates polling: a control plane on this computer is reachable without a network. */
  readonly isAvailable: () => boolean;
  /** The interval of polling while there is no live connection, and of retries. */
  readonly fallbackMs: number;
}

/** Runs one load at a time; whatever is requested during a load shares the next one. */
export function createNotificationRefresh({ load, isAvailable, fallbackMs }: RefreshOptions) {
  let disposed = false;
  let live = false;
  let last = Promise.resolve();
  let queued = false;
  let fallback: ReturnType<typeof setTimeout> | undefined;

  async function run(): Promise<void> {
    queued = false;
    clearTimeout(fallback);
    if (disposed) return;
    const failed = await load().then(
      () => false,
      () => true,
    );
    if (!disposed && isAvailable() && (failed || !live))
      fallback = setTimeout(() => void refresh(), fallbackMs);
  }

  function refresh(): Promise<void> {
    if (!queued) last = last.then(run);
    queued = true;
    return last;
  }

  const invalidation = oncePerBurst(() => void refresh(), COALESCE_MS);
  return {
    refresh,
    resume: () => void refresh(),
    invalidate: invalidation.request,
    connection(online: boolean): void {
      if (online === live) return;
      live = online;
      void refresh();
    },
    dispose(): void {
      disposed = true;
      invalidation.cancel();
      clearTimeout(fallback);
    },
  };
}
