/**
 * Keeps an unread flag up to date from a load that can be slow, overlap or fail. Calls to refresh
 * share the running load; a local change raises the generation, so that load's result is dropped,
 * and a refresh asked for after it leads to one more load. Stopping ends the flag updates for
 * good.
 */
export interface UnreadReplyRefresher {
  readonly refresh: () => Promise<void>;
  /** A local change; it wins over a load that is already running. */
  readonly setUnread: (unread: boolean) => void;
  readonly stop: () => void;
}

export function createUnreadReplyRefresher(
  load: () => Promise<{ readonly hasUnreadReply: boolean }>,
  setFlag: (unread: boolean) => void,
): UnreadReplyRefresher {
  let stopped = false;
  let generation = 0;
  let rerun = false;
  let inFlight: { readonly generation: number; readonly done: Promise<void> } | undefined;

  async function run(startedAt: number): Promise<void> {
    // Lets refresh store inFlight before the rest runs. Otherwise a load that throws at once would
    // clear inFlight first, and the finished run would then be stored and block later refreshes.
    await Promise.resolve();
    try {
      const { hasUnreadReply } = stopped ? { hasUnreadReply: false } : await load();
      if (!stopped && generation === startedAt) setFlag(hasUnreadReply);
    } catch {
      // The flag is a hint; the next refresh corrects it.
    }
    inFlight = undefined;
    if (stopped || !rerun) return;
    rerun = false;
    await refresh();
  }

  function refresh(): Promise<void> {
    if (stopped) return Promise.resolve();
    if (inFlight && inFlight.generation !== generation) rerun = true;
    inFlight ??= { generation, done: run(generation) };
    return inFlight.done;
  }

  return {
    refresh,
    setUnread(unread) {
      generation += 1;
      if (!stopped) setFlag(unread);
    },
    stop() {
      stopped = true;
      rerun = false;
      generation += 1;
    },
  };
}
