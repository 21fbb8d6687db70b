const INTERVAL_MS = 1000;

type Listener<Value> = (value: Value | undefined, failure?: unknown) => void;

interface Entry<Value> {
  readonly listeners: Set<Listener<Value>>;
  readonly abort: AbortController;
  timer?: NodeJS.Timeout;
  reading?: Promise<void> | undefined;
}

/** Reads once a second whether something is still allowed, for everybody who asks under the same key. */
export class DesensitizationPermissionMonitor<Value> {
  readonly #entries = new Map<string, Entry<Value>>();

  /** Returns how to stop, which waits for the read in progress. */
  subscribe(
    key: string,
    read: (signal: AbortSignal) => Promise<Value>,
    listener: Listener<Value>,
  ): () => Promise<void> {
    const entry: Entry<Value> = this.#entries.get(key) ?? {
      listeners: new Set(),
      abort: new AbortController(),
    };
    if (!this.#entries.has(key)) {
      this.#entries.set(key, entry);
      this.#schedule(entry, read);
    }
    entry.listeners.add(listener);
    return async () => {
      entry.listeners.delete(listener);
      if (entry.listeners.size === 0) {
        clearTimeout(entry.timer);
        entry.abort.abort();
        if (this.#entries.get(key) === entry) this.#entries.delete(key);
      }
      await entry.reading;
    };
  }

  #schedule(entry: Entry<Value>, read: (signal: AbortSignal) => Promise<Value>): void {
    const poll = async () => {
      // One that joins now has just checked for itself.
      const asked = [...entry.listeners];
      const tell = (...outcome: Parameters<Listener<Value>>) => {
        for (const listener of asked) if (entry.listeners.has(listener)) listener(...outcome);
      };
      try {
        tell(await read(entry.abort.signal));
      } catch (failure) {
        if (!entry.abort.signal.aborted) tell(undefined, failure);
      }
      entry.reading = undefined;
      if (entry.listeners.size > 0 && !entry.abort.signal.aborted) this.#schedule(entry, read);
    };
    entry.timer = setTimeout(() => void (entry.reading = poll()), INTERVAL_MS).unref();
  }
}
