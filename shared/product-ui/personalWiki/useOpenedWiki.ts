/*
 * Builds the handle through which the page reads its active wiki, together with the index status.
 * Queries go to the host if it offers a callback for them, and are otherwise answered from the
 * snapshot. The status is polled only in the first case, and its revision becomes part of the
 * handle, so a change on disk that raises it makes readers such as the tree load again.
 */
import { useMemo } from "react";
import { useQuery } from "../data/useQuery.ts";
import { useStableCallback } from "../data/useStableCallback.ts";
import type { OpenWiki } from "./context.ts";
import { querySnapshot } from "./links/querySnapshot.ts";
import type { PersonalWikiPageProps } from "./screen.ts";
import type { PersonalWikiQuery } from "./types.ts";

const STATUS_INTERVAL_MS = 2000;

/** The active repository. Nothing is pushed for what other programs change, so its state is asked for. */
export function useOpenedWiki({
  snapshot,
  locale,
  onQueryRepository,
  onLoadFilePreview,
}: PersonalWikiPageProps) {
  const { activeRepositoryId: repositoryId, index } = snapshot;
  const query = useStableCallback(async (wanted: PersonalWikiQuery) =>
    onQueryRepository && repositoryId !== undefined
      ? onQueryRepository(repositoryId, wanted)
      : querySnapshot(snapshot, wanted, locale),
  );
  const polled = useQuery({
    // What the page itself has changed shows at once.
    key: ["personalWiki", repositoryId, "status", snapshot.generatedAt],
    keepPrevious: true,
    enabled: repositoryId !== undefined && onQueryRepository !== undefined,
    pollMs: STATUS_INTERVAL_MS,
    load: async () => (await query({ kind: "status" })).index,
  });
  // The snapshot's own index serves until the first poll has answered, or throughout when there is
  // no polling.
  const status = polled.data ?? index;
  // With no status at all, the snapshot's time in milliseconds stands in, so a newer snapshot
  // still counts as a change.
  const revision = status?.revision ?? Date.parse(snapshot.generatedAt);
  const load = useStableCallback(onLoadFilePreview);
  const wiki = useMemo(
    (): OpenWiki | undefined =>
      repositoryId === undefined
        ? undefined
        : {
            repositoryId,
            revision,
            query,
            loadPreview: (entry) => (signal) => load(repositoryId, entry, signal),
          },
    [repositoryId, revision, query, load],
  );
  return { wiki, status, refetchStatus: polled.refetch };
}
