/*
 * Fills `launches` in the screen's store with summaries for the listed sessions and reads them
 * again when the orchestrations report a change. Both subscriptions only put ids into `due`; a
 * single running `readDue` empties it in batches, and ids added meanwhile are taken up by the same
 * loop. The returned function ends both subscriptions and keeps a late answer out of the store.
 */
import type { WorkbenchLaunchSummary } from "@corvane/client-sdk/orchestrations/launches.ts";
import type { Screen } from "./screen.ts";

const BATCH = 100;

export type LaunchSummaries = Readonly<Record<string, WorkbenchLaunchSummary>>;

/** Keeps current what the listed tasks' orchestrations are doing. */
export function followLaunches(screen: Screen): (() => void) | undefined {
  const { orchestrations } = screen.actions;
  if (!orchestrations) return undefined;
  const { loadSummaries, subscribeList } = orchestrations;
  const read = new Set<string>();
  const due = new Set<string>();
  let listed: unknown;
  let isReading = false;
  let isStopped = false;

  async function readDue(): Promise<void> {
    if (isReading) return;
    isReading = true;
    try {
      while (due.size > 0 && !isStopped) {
        const ids = [...due].slice(0, BATCH);
        // Taken out before the request, so a change reported while it runs makes the id due again.
        for (const id of ids) due.delete(id);
        const found = await loadSummaries(ids);
        if (isStopped) return;
        const known = Object.entries(screen.state.launches).filter(([id]) => !ids.includes(id));
        if (known.length > 0 || Object.keys(found).length > 0)
          screen.store.set({ launches: { ...Object.fromEntries(known), ...found } });
      }
    } catch {
      // Nothing is better than a state that may long be over; the next connection reports a change.
      due.clear();
      if (!isStopped) screen.store.set({ launches: {} });
    } finally {
      isReading = false;
    }
  }

  function readListed(): void {
    const { sessions = [] } = screen.state;
    // Compared by identity: a change of the store that leaves the list alone ends here.
    if (sessions === listed) return;
    listed = sessions;
    for (const { id } of sessions) if (!read.has(id)) due.add(id);
    for (const id of due) read.add(id);
    void readDue();
  }

  function changed(sessionId?: string): void {
    if (sessionId !== undefined && !read.has(sessionId)) return;
    // A change without an id concerns all sessions read so far.
    for (const id of sessionId === undefined ? read : [sessionId]) due.add(id);
    void readDue();
  }

  const unsubscribers = [screen.store.subscribe(readListed), subscribeList(changed)];
  readListed();
  return () => {
    isStopped = true;
    for (const unsubscribe of unsubscribers) unsubscribe();
  };
}
