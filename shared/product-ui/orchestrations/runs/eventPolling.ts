interface RunEventPage {
  readonly events: readonly unknown[];
  readonly nextSequence: number;
  readonly hasMore: boolean;
}

interface Scheduler {
  schedule(callback: () => void, delayMs: number): unknown;
  cancel(handle: unknown): void;
}

const timers: Scheduler = {
  schedule: (callback, delayMs) => setTimeout(callback, delayMs),
  cancel: (handle) => clearTimeout(handle as number),
};

/** Polls a run's events. The cursor moves only with a successful read, so none is skipped or seen twice. */
export function subscribeDesktopRunEvents(
  load: (afterSequence: number) => Promise<RunEventPage>,
  onEvents: () => void,
  { scheduler = timers, pollMilliseconds = 750, retryMilliseconds = 2000 } = {},
): () => void {
  let isStopped = false;
  let afterSequence = 0;
  let timer: unknown;

  async function read(): Promise<void> {
    timer = undefined;
    let delayMs = retryMilliseconds;
    try {
      const { events, nextSequence, hasMore } = await load(afterSequence);
      if (isStopped) return;
      afterSequence = Math.max(afterSequence, nextSequence);
      if (events.length > 0) onEvents();
      delayMs = hasMore ? 0 : pollMilliseconds;
    } catch {
      // The next read retries from the same cursor.
    }
    if (!isStopped) timer = scheduler.schedule(() => void read(), delayMs);
  }

  void read();
  return () => {
    isStopped = true;
    if (timer !== undefined) scheduler.cancel(timer);
    timer = undefined;
  };
}
