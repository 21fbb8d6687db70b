const SAVE_DELAY_MS = 160;

function scheduleSave(run: () => void): () => void {
  const timer = setTimeout(run, SAVE_DELAY_MS);
  return () => clearTimeout(timer);
}

/** Saves the last tab chosen in a burst of clicks, one save at a time, without making the click wait. */
export function createPrimaryNavigationPersistence(
  persist: (tabId: string) => Promise<unknown>,
  onError: (error: unknown) => void,
  schedule = scheduleSave,
) {
  let pending: string | undefined;
  let unschedule: (() => void) | undefined;
  let running = false;
  let disposed = false;
  let revision = 0;

  function flush(): void {
    unschedule = undefined;
    if (running || pending === undefined) return;
    const tabId = pending;
    const requested = revision;
    pending = undefined;
    running = true;
    void Promise.resolve()
      .then(() => persist(tabId))
      .catch((error: unknown) => {
        if (requested === revision) onError(error);
      })
      .finally(() => {
        running = false;
        if (!unschedule) flush();
      });
  }

  function cancel(): void {
    revision += 1;
    pending = undefined;
    unschedule?.();
    unschedule = undefined;
  }

  return {
    cancel,
    request(tabId: string): void {
      if (disposed) return;
      cancel();
      pending = tabId;
      unschedule = schedule(flush);
    },
    /** For a page that is about to go. */
    saveNow(): void {
      unschedule?.();
      unschedule = undefined;
      // It can't wait for a save that is on its way.
      running = false;
      flush();
    },
    dispose(): void {
      disposed = true;
      cancel();
    },
  };
}

interface Creation {
  readonly tabId: string;
  readonly promise: Promise<unknown>;
}

/** Lets repeated clicks on a destination that has no tab yet share one new tab. */
export function createPrimaryNavigationCreations() {
  const inFlight = new Map<string, Creation>();
  return {
    request(key: string, create: () => Creation): Creation {
      const shared = inFlight.get(key);
      if (shared) return shared;
      const creation = create();
      const forget = () => inFlight.get(key) === creation && inFlight.delete(key);
      inFlight.set(key, creation);
      creation.promise.then(forget, forget);
      return creation;
    },
    clear: () => inFlight.clear(),
  };
}
