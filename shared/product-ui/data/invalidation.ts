import { hashKey, QueryClientContext, useQueryClient, type QueryClient } from "@tanstack/react-query";
import { use, useCallback, useEffect, useEffectEvent, useRef } from "react";

/** The domain first, then everything that the load depends on: `["agents", "list", filter]`. */
export type QueryKey = readonly [domain: string, ...inputs: unknown[]];

/** A bridge `on…` method, or a function that subscribes and calls `invalidate` for the events that matter. */
export type InvalidationSource = (invalidate: () => void) => () => void;

/** Reloads every query whose key starts with one of the prefixes, dropping loads that are in flight. */
export function useInvalidate(): (...prefixes: readonly QueryKey[]) => Promise<void> {
  const client = use(QueryClientContext);
  return useCallback(
    async (...prefixes) => {
      const reloads = prefixes.map(async (queryKey) => {
        // Invalidation alone would join a first load that started before the change.
        await client?.cancelQueries({ queryKey });
        await client?.invalidateQueries({ queryKey });
      });
      await Promise.all(reloads);
    },
    [client],
  );
}

const awaitingReload = new WeakSet<object>();

/** Lets a running load finish and then reloads once, so that a stream of pushes cannot starve the query. */
async function reloadWhenIdle(client: QueryClient, queryKey: QueryKey): Promise<void> {
  const query = client.getQueryCache().find({ queryKey });
  if (!query || awaitingReload.has(query)) return;
  awaitingReload.add(query);
  await query.promise?.catch(() => undefined);
  awaitingReload.delete(query);
  await client.invalidateQueries({ queryKey, exact: true });
}

/** Subscribes once for each key, so the sources may be inline functions. */
export function usePushInvalidation(
  key: QueryKey,
  sources: readonly InvalidationSource[] | undefined,
  enabled: boolean,
): void {
  const client = useQueryClient();
  const subscribe = useEffectEvent((_keyHash: string) =>
    (sources ?? []).map((source) => source(() => void reloadWhenIdle(client, key))),
  );
  const markMissed = useEffectEvent(() => {
    // What nothing announces, such as an address made for one viewer, is as good as it was.
    if (sources?.length) void client.invalidateQueries({ queryKey: key, exact: true, refetchType: "none" });
  });
  const keyHash = hashKey(key);
  const followed = useRef<string>(undefined);
  useEffect(() => {
    const isBack = followed.current === keyHash;
    followed.current = enabled ? keyHash : undefined;
    if (!enabled) return;
    // While the page was hidden, nobody told it of changes.
    if (isBack) markMissed();
    const subscriptions = subscribe(keyHash);
    return () => subscriptions.forEach((unsubscribe) => unsubscribe());
  }, [keyHash, enabled]);
}
