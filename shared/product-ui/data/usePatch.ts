import { useQueryClient } from "@tanstack/react-query";
import { useCallback } from "react";
import type { QueryKey } from "./invalidation.ts";

/**
 * Reads a part of what queries have loaded and puts it in its place. False when one of them has changed meanwhile:
 * then nothing says which of the two is newer, and it has to be read again.
 */
export type Patch = <Part>(
  read: () => Promise<Part>,
  changes: readonly (readonly [key: QueryKey, change: (data: never, part: Part) => unknown])[],
) => Promise<boolean>;

export function usePatch(): Patch {
  const client = useQueryClient();
  return useCallback<Patch>(
    async (read, changes) => {
      const queries = changes.flatMap(([queryKey, change]) => {
        const query = client.getQueryCache().find<{ readonly value: never }>({ queryKey });
        return query ? [{ query, queryKey, change }] : [];
      });
      // What began to load before the change may miss it.
      await Promise.all(queries.map(async ({ query }) => query.promise?.catch(() => undefined)));
      const before = queries.map(({ query }) => query.state.dataUpdateCount);
      const part = await read();
      let isCurrent = true;
      for (const [index, { query, queryKey, change }] of queries.entries()) {
        const { data, dataUpdateCount, fetchStatus } = query.state;
        if (fetchStatus === "fetching" || dataUpdateCount !== before[index]) isCurrent = false;
        else if (data) client.setQueryData(queryKey, { value: change(data.value, part) });
      }
      return isCurrent;
    },
    [client],
  );
}
