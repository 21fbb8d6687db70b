/** One cached value whose overlapping loads share a request. */
export interface WorkbenchInitializationResource<Value> {
  peek(): Value | undefined;
  load(loader: () => Promise<Value>, refresh?: boolean): Promise<Value>;
  /** A load that is in flight still reaches its callers, but no longer fills the cache. */
  invalidate(): void;
}

export function createWorkbenchInitializationResource<Value>(
  keep: (value: Value) => boolean = () => true,
): WorkbenchInitializationResource<Value> {
  let cached: Value | undefined;
  let inFlight: Promise<Value> | undefined;
  return {
    peek: () => cached,
    load(loader, refresh = false) {
      if (!refresh && cached !== undefined) return Promise.resolve(cached);
      if (inFlight) return inFlight;
      const load: Promise<Value> = Promise.resolve()
        .then(loader)
        .then((value) => {
          if (inFlight === load) cached = keep(value) ? value : undefined;
          return value;
        })
        .finally(() => {
          if (inFlight === load) inFlight = undefined;
        });
      return (inFlight = load);
    },
    invalidate() {
      cached = inFlight = undefined;
    },
  };
}
