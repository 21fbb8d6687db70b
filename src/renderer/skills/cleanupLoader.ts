/*
 * Loads cleanup snapshots one request at a time and tells subscribers of each change of state. A
 * refresh starts a load when none is running; otherwise it may leave one query in the queue, which
 * runs as soon as the current load settles.
 */
import type { SkillCleanupQuery, SkillCleanupSnapshot } from "@corvane/client-sdk/skills/pageModels.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";

interface CleanupState {
  readonly snapshot?: SkillCleanupSnapshot | undefined;
  readonly isLoading: boolean;
  readonly hasFailed: boolean;
}

/** Keeps one request in flight. Calls made meanwhile coalesce into one more, and the first result is dropped. */
export function createCleanupLoader(load: (query: SkillCleanupQuery) => Promise<SkillCleanupSnapshot>) {
  const changed = createSignal();
  let state: CleanupState = { isLoading: false, hasFailed: false };
  let current = { page: 1, pageSize: 10 };
  let inFlight: SkillCleanupQuery | undefined;
  let queued: SkillCleanupQuery | undefined;

  function publish(next: CleanupState): void {
    state = next;
    changed.emit();
  }

  // Calls itself for a queued query, so a chain of loads publishes just the outcome of its last
  // one.
  async function start(query: SkillCleanupQuery): Promise<void> {
    inFlight = query;
    publish({ ...state, isLoading: true, hasFailed: false });
    let snapshot: SkillCleanupSnapshot | undefined;
    try {
      snapshot = await load(query);
    } catch {
      // The dialog offers a retry; the reminder stays away.
    }
    const next = queued;
    inFlight = queued = undefined;
    if (next) return start(next);
    // The answer's page wins over the requested one: if page 3 was asked for and page 2 came back,
    // the next plain refresh asks for 2.
    if (snapshot) current = { page: snapshot.page, pageSize: snapshot.pageSize };
    // A failure also clears the earlier snapshot.
    publish({ snapshot, isLoading: false, hasFailed: !snapshot });
  }

  return {
    subscribe: changed.subscribe,
    getState: () => state,
    refresh: (change: Partial<SkillCleanupQuery> = {}, force = false): void => {
      // A call made while the document is hidden is dropped, not kept for later.
      if (document.hidden) return;
      const query = { ...current, ...change };
      // Leaves refreshCatalog out, so that later refreshes do not repeat it.
      current = { page: query.page, pageSize: query.pageSize };
      if (!inFlight) return void start(query);
      const isNew =
        (query.refreshCatalog && !inFlight.refreshCatalog) ||
        query.page !== inFlight.page ||
        query.pageSize !== inFlight.pageSize;
      // A later query replaces the queued one, but a catalog refresh already waiting there is
      // carried over.
      if (force || isNew) queued = queued?.refreshCatalog ? { ...query, refreshCatalog: true } : query;
    },
    // The load in flight goes on, and its result is then published instead of dropped.
    dropQueued: (): void => void (queued = undefined),
  };
}
