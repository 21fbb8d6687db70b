const INTERVAL_MS = 5000;

/** Raise it on the window after saving a preference: the page reads them all again. */
export const ACCOUNT_PREFERENCES_UPDATED_EVENT = "corvane:account-preferences-updated";

type Schedule = (run: () => void, delayMs: number) => () => void;

export interface AccountPreferenceSyncOptions {
  readonly refresh: () => Promise<unknown>;
  readonly isVisible: () => boolean;
  /** Refreshes only when woken; otherwise also at intervals. */
  readonly eventDriven?: boolean;
  /** Runs something later, unless the function that it returns is called before. */
  readonly schedule?: Schedule;
}

const scheduleTimer: Schedule = (run, delayMs) => {
  const timer = setTimeout(run, delayMs);
  return () => clearTimeout(timer);
};

/** Keeps up with changes that the account's other devices make, while the page is seen. */
export function startAccountPreferenceSync({
  refresh,
  isVisible,
  eventDriven = false,
  schedule = scheduleTimer,
}: AccountPreferenceSyncOptions): { readonly wake: () => void; readonly stop: () => void } {
  let stopped = false;
  let running = false;
  let pending = false;
  let cancel: (() => void) | undefined;

  const unschedule = () => {
    cancel?.();
    cancel = undefined;
  };

  async function run(): Promise<void> {
    if (stopped) return;
    if (running) {
      pending = eventDriven;
      return;
    }
    unschedule();
    if (!isVisible()) return;
    running = true;
    try {
      await refresh();
    } catch {
      // The next refresh makes up for it.
    }
    running = false;
    if (stopped) return;
    if (pending) {
      pending = false;
      await run();
    } else if (!eventDriven && isVisible()) {
      cancel = schedule(wake, INTERVAL_MS);
    }
  }

  const wake = () => void run();
  return {
    wake,
    stop: () => {
      stopped = true;
      pending = false;
      unschedule();
    },
  };
}

/** Differs whenever anything in these records does; pages only compare it with the one before. */
export const accountPreferenceSyncKey = (...records: readonly (object | undefined)[]): string =>
  JSON.stringify(records);
