import type { WorkMonitorPage } from "@corvane/client-sdk/workItems/monitor.ts";
import type { WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import type { WorkListState } from "@corvane/client-sdk/workItems/monitorRoute.ts";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useCursorQuery, useQuery, type CursorQuery } from "../../data/useQuery.ts";
import type { ListedWorkItem, WorkItemChange } from "./context.ts";

export const WORK_LISTS = "workLists";

/** What was read ahead isn't read again when it is shown. */
const JUST_READ_MS = 2000;

/** The work of a workspace or of one project. */
export interface WorkSource {
  readonly key: string;
  readonly loadPage: (query: Partial<WorkMonitorQuery>) => Promise<WorkMonitorPage>;
  readonly onChanged: InvalidationSource;
}

export interface WorkSearch {
  readonly source: WorkSource;
  readonly query: Partial<WorkMonitorQuery>;
  /** Writes that the loaded pages may not show yet. */
  readonly changes: readonly WorkItemChange[];
}

/** Of all matches, also those that no page has loaded yet. */
export async function listAllIds(source: WorkSource, query: Partial<WorkMonitorQuery>): Promise<Set<string>> {
  const ids = new Set<string>();
  let cursor: string | undefined;
  do {
    // oxlint-disable-next-line no-await-in-loop -- one page after the other
    const { items, nextCursor } = await source.loadPage({ ...query, limit: 100, cursor });
    for (const { id } of items) ids.add(id);
    cursor = nextCursor;
  } while (cursor);
  return ids;
}

export const workQueryOf = ({ view: _view, workItem: _workItem, ...query }: WorkListState) => query;

/** The matches by status, and the workspace's labels. */
export const useWorkSummary = (source: WorkSource, query: Partial<WorkMonitorQuery>) =>
  useQuery({
    key: [WORK_LISTS, source.key, "summary", { ...query, sort: undefined, statuses: undefined }],
    load: () => source.loadPage({ ...query, limit: 1, withCounts: true }),
    invalidateOn: [source.onChanged],
    keepPrevious: true,
  });

export const sumCounts = (counts: Readonly<Record<string, number>>, statuses: readonly string[] = []) =>
  (statuses.length > 0 ? statuses : Object.keys(counts)).reduce(
    (sum, status) => sum + (counts[status] ?? 0),
    0,
  );

/** Shows pending changes at once, also those that move an item into or out of these statuses. */
export function withChanges(
  items: readonly ListedWorkItem[],
  changes: readonly WorkItemChange[],
  statuses: readonly string[] = [],
): ListedWorkItem[] {
  const changed = new Map(changes.map(({ item, patch }) => [item.id, { ...item, ...patch }]));
  // An item that is updated between the loads of two pages can be on both.
  const loaded = new Map(items.map((item) => [item.id, changed.get(item.id) ?? item]));
  const arrived = [...changed.values()].filter(({ id }) => !loaded.has(id));
  return [...arrived, ...loaded.values()].filter(
    ({ status }) => statuses.length === 0 || statuses.includes(status),
  );
}

export function useWorkItems({ source, query, changes }: WorkSearch): CursorQuery<ListedWorkItem> {
  const list = useCursorQuery<ListedWorkItem>({
    key: [WORK_LISTS, source.key, "items", query],
    async load(cursor) {
      const { items, nextCursor, avatarUrls } = await source.loadPage({ ...query, cursor });
      return { items: items.map((item) => ({ ...item, avatarUrls })), nextCursor };
    },
    invalidateOn: [source.onChanged],
    keepPrevious: true,
    staleMs: JUST_READ_MS,
  });
  return { ...list, data: list.data && withChanges(list.data, changes, query.statuses) };
}
