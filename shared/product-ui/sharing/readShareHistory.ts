/*
 * Collects a session's entries from the newest page back to the oldest, or in one call where
 * paging isn't offered.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { HistoryActions } from "../transcript/types.ts";

const PAGE_SIZE = 100;

/** A session's whole history. It fails as soon as another session is selected. */
export async function readShareHistory(
  { historyPage, history }: HistoryActions,
  selectedSessionId: () => string | undefined,
): Promise<readonly StructuredHistoryEntry[]> {
  const sessionId = selectedSessionId();
  if (sessionId === undefined || !(historyPage ?? history))
    throw new Error("WORKBENCH_SHARE_HISTORY_UNAVAILABLE");
  let entries: readonly StructuredHistoryEntry[] = [];
  for (let hasMore = true; hasMore;) {
    // The first entry is the oldest so far: after 101 to 200, the next page ends before 101.
    const beforeSequence = entries[0]?.sequence;
    const page = await historyPage?.(sessionId, {
      limit: PAGE_SIZE,
      ...(beforeSequence !== undefined && { beforeSequence }),
    });
    // Without a page, `hasMore` becomes false and the loop ends after one round.
    const older = page?.entries ?? (await history?.(sessionId)) ?? [];
    if (selectedSessionId() !== sessionId) throw new Error("WORKBENCH_SHARE_SESSION_CHANGED");
    hasMore = page?.hasMoreBefore ?? false;
    // An empty page would leave the cursor unchanged and repeat the same request forever.
    if (hasMore && older.length === 0) throw new Error("WORKBENCH_SHARE_HISTORY_UNAVAILABLE");
    entries = older.concat(entries);
  }
  return entries;
}
