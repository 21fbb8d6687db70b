import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import {
  hashKey,
  keepPreviousData,
  useInfiniteQuery,
  useQuery as useCachedQuery,
  useQueryClient,
} from "@tanstack/react-query";
import { useCallback, useMemo, useState } from "react";
import {
  useInvalidate,
  usePushInvalidation,
  type InvalidationSource,
  type QueryKey,
} from "./invalidation.ts";

interface QueryOptions {
  /** Loads again when the key changes, never because `load` is another function. */
  readonly key: QueryKey;
  readonly enabled?: boolean;
  readonly invalidateOn?: readonly InvalidationSource[];
  /**
   * Keeps the previous key's data on screen while the next loads: for paging, search and filters. With "offline"
   * also for as long as the next can't be read for want of a connection.
   */
  readonly keepPrevious?: boolean | "offline";
  /** Polls while the window is visible. */
  readonly pollMs?: number | false;
  /** How long cached data is reused by a newly mounted component without reloading. */
  readonly staleMs?: number;
}

/** What a screen needs to show loading, failure and data. Adapters pass it to screens as one prop. */
export interface AsyncState<Data> {
  /** Stays while reloading, and after a failed reload. */
  readonly data: Data | undefined;
  readonly error: unknown;
  /** There is neither a result nor an error yet. */
  readonly isPending: boolean;
  readonly isFetching: boolean;
  readonly refetch: () => void;
}

export interface Query<Data> extends AsyncState<Data> {
  /** Replaces the cached data, as with the result of a write; a load in flight is dropped. */
  readonly setData: (data: Data) => void;
  /** As `setData`, from the latest data: for writes that may overlap. */
  readonly updateData: (change: (data: Data | undefined) => Data) => void;
}

/** Not every window hears of the connection, and a load may fail when it is back already. */
const UNREACHED_MS = 15_000;

function useCacheOptions({ key, enabled = true, invalidateOn, keepPrevious, pollMs, staleMs }: QueryOptions) {
  usePushInvalidation(key, invalidateOn, enabled);
  return {
    queryKey: key,
    enabled,
    refetchInterval: ({ state }: { readonly state: { readonly error: unknown } }) =>
      isNetworkConnectionFailure(state.error) ? Math.min(pollMs || UNREACHED_MS, UNREACHED_MS) : pollMs,
    staleTime: staleMs,
    placeholderData: keepPrevious ? keepPreviousData : undefined,
  };
}

/** A failure stays on screen while what failed is read again by itself, as after a look at another tab. */
function useLastingError(key: QueryKey, error: unknown, isPending: boolean) {
  const hash = hashKey(key);
  const [last, setLast] = useState<{ readonly hash: string; readonly error: unknown }>();
  if (error && (error !== last?.error || hash !== last.hash)) setLast({ hash, error });
  if (last && !error && !isPending) setLast(undefined);
  const lasting = error ?? (isPending && last?.hash === hash ? last.error : undefined);
  return {
    error: lasting ?? undefined,
    isPending: isPending && !lasting,
    /** Before somebody tries again, who then sees it load. */
    forget: () => setLast(undefined),
  };
}

export function useQuery<Data>(
  options: QueryOptions & {
    readonly load: () => Promise<Data>;
    /** Already known, which saves the first load. */
    readonly initialData?: Data;
  },
): Query<Data> {
  const { key, load, initialData, keepPrevious } = options;
  const client = useQueryClient();
  const invalidate = useInvalidate();
  // Boxed, because the cache treats an undefined result as an error.
  const {
    data,
    error: readingError,
    isPending: isReading,
    isFetching,
  } = useCachedQuery({
    ...useCacheOptions(options),
    queryFn: async (): Promise<{ value: Data }> => ({ value: await load() }),
    ...(initialData !== undefined && {
      initialData: { value: initialData },
      // Unless something has changed while the page was hidden.
      refetchOnMount: ({ state }) => state.isInvalidated,
    }),
  });
  const { error, isPending, forget } = useLastingError(key, readingError, isReading);
  const [latest, setLatest] = useState(data);
  const keeps = keepPrevious === "offline";
  if (keeps && data && data !== latest) setLatest(data);
  const kept = keeps && isNetworkConnectionFailure(error) ? latest : undefined;
  return {
    data: (data ?? kept)?.value,
    error,
    isPending,
    isFetching,
    refetch() {
      forget();
      void invalidate(key);
    },
    setData(value) {
      void client.cancelQueries({ queryKey: key, exact: true });
      client.setQueryData(key, { value });
    },
    updateData(change) {
      void client.cancelQueries({ queryKey: key, exact: true });
      client.setQueryData<{ value: Data }>(key, (cached) => ({ value: change(cached?.value) }));
    },
  };
}

/** Puts what was read elsewhere into a query's cache. The function keeps its identity. */
export function useCacheWrite(): (key: QueryKey, value: unknown) => void {
  const client = useQueryClient();
  return useCallback((key, value) => void client.setQueryData(key, { value }), [client]);
}

export interface CursorQuery<Item> extends AsyncState<readonly Item[]> {
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
  readonly loadMore: () => void;
}

interface CursorPage<Item, Cursor> {
  readonly items: readonly Item[];
  readonly nextCursor?: Cursor | null | undefined;
}

/** A list that grows page by page. A reload reads all loaded pages again. */
export function useCursorQuery<Item, Cursor = string>(
  options: QueryOptions & {
    readonly load: (cursor: Cursor | undefined) => Promise<CursorPage<Item, Cursor>>;
  },
): CursorQuery<Item> {
  const invalidate = useInvalidate();
  const {
    data,
    error: readingError,
    isPending: isReading,
    isFetching,
    hasNextPage,
    isFetchingNextPage,
    fetchNextPage,
  } = useInfiniteQuery({
    ...useCacheOptions(options),
    queryFn: ({ pageParam }) => options.load(pageParam as Cursor | undefined),
    initialPageParam: undefined as Cursor | undefined,
    getNextPageParam: (page: CursorPage<Item, Cursor>) => page.nextCursor,
  });
  const { error, isPending, forget } = useLastingError(options.key, readingError, isReading);
  return {
    data: useMemo(() => data?.pages.flatMap((page) => page.items), [data]),
    error,
    isPending,
    isFetching,
    refetch() {
      forget();
      void invalidate(options.key);
    },
    hasMore: hasNextPage,
    isLoadingMore: isFetchingNextPage,
    loadMore: () => void fetchNextPage({ cancelRefetch: false }),
  };
}
