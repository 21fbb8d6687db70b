import type { RuntimePageData } from "../../shared/runtimes/requests.ts";

export const RUNTIME_DATA_CACHE_LIMIT = 8;

/**
 * What was last seen of each workspace's runtimes, by account and workspace. The page opens with it, as a load
 * may wait seconds for a host program that has just started.
 */
export const runtimeDataCache = new Map<string, RuntimePageData & { readonly startedAt: number }>();

export function cacheRuntimeData(
  key: string,
  data: RuntimePageData & { readonly startedAt: number },
): typeof data {
  const [oldest] = runtimeDataCache.keys();
  if (oldest !== undefined && !runtimeDataCache.has(key) && runtimeDataCache.size >= RUNTIME_DATA_CACHE_LIMIT)
    runtimeDataCache.delete(oldest);
  runtimeDataCache.set(key, data);
  return data;
}
