/*
 * Holds the filter, the loaded page and the changes behind a list of notifications. The filter is
 * part of the query key and is turned into request parameters by toQuery. Given an id to seek, an
 * effect pages through the notifications until it finds the id, then sets the filter to the view
 * and page that contain it. Single changes may overlap and are tracked per id, while bulk changes
 * share one busy flag.
 */
import type {
  NotificationPage,
  NotificationPageQuery,
  NotificationSource,
} from "@corvane/client-sdk/inbox/types.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

type ItemAction = "markRead" | "archive" | "restore";
type BulkAction = "markAllRead" | "archiveAll";

export interface NotificationActions {
  readonly loadPage: (query: NotificationPageQuery) => Promise<NotificationPage>;
  readonly onChanged: InvalidationSource;
  readonly change: (action: ItemAction, id: string) => Promise<unknown>;
  readonly changeAll: (action: BulkAction) => Promise<unknown>;
}

interface Filter {
  readonly view: "all" | "unread" | "subscriptions" | "archived";
  readonly source: NotificationSource | "ALL";
  readonly page: number;
  readonly pageSize: number;
}

/**
 * Spreading false adds nothing, so view "all" with source "ALL" sends just page, pageSize and
 * unreadOnly: false.
 */
const toQuery = ({ view, source, page, pageSize }: Filter): NotificationPageQuery => ({
  page,
  pageSize,
  unreadOnly: view === "unread",
  ...(view === "subscriptions" && { kind: "SUBSCRIPTION" }),
  ...(view === "archived" && { archivedOnly: true }),
  ...(source !== "ALL" && { source }),
});

const SEARCH_PAGE_SIZE = 100;
/**
 * Together with the page size this ends the search after 5,000 notifications per view.
 */
const MAX_SEARCH_PAGES = 50;

/** The view that lists a notification, and its position there. */
async function locate(actions: NotificationActions, id: string, signal: AbortSignal) {
  // The archived ones are searched only if the first view doesn't contain the id.
  for (const view of ["all", "archived"] as const) {
    for (let page = 1; page <= MAX_SEARCH_PAGES && !signal.aborted; page += 1) {
      const query = toQuery({ view, source: "ALL", page, pageSize: SEARCH_PAGE_SIZE });
      const { items, total } = await actions.loadPage(query);
      const index = items.findIndex((item) => item.id === id);
      // Counts from zero across pages: index 7 on page 3 gives 2 * 100 + 7 = 207.
      if (index !== -1) return { view, position: (page - 1) * SEARCH_PAGE_SIZE + index };
      if (page * SEARCH_PAGE_SIZE >= total) break;
    }
  }
  return undefined;
}

/** The state that the page and the panel have in common. The list turns to the page that has `soughtId`. */
export function useNotificationCenter(actions: NotificationActions, soughtId?: string) {
  const t = useTranslate();
  const confirm = useConfirm();
  const [filter, setFilter] = useState<Filter>({ view: "all", source: "ALL", page: 1, pageSize: 20 });
  const query = useQuery({
    key: ["notifications", filter],
    async load() {
      const loaded = await actions.loadPage(toQuery(filter));
      // Reading or archiving may have emptied the last page.
      const lastPage = Math.max(1, Math.ceil(loaded.total / filter.pageSize));
      // With 40 left at 20 a page, the last page is 2, so a request for page 3 is followed by one
      // for page 2. An empty list still counts as one page.
      return loaded.page > lastPage ? actions.loadPage(toQuery({ ...filter, page: lastPage })) : loaded;
    },
    invalidateOn: [actions.onChanged],
    keepPrevious: true,
  });
  const find = useEffectEvent((id: string, signal: AbortSignal) => locate(actions, id, signal));
  /** The list stays where its reader has turned to since. */
  const foundId = useRef<string>(undefined);
  useEffect(() => {
    // An id whose search has finished isn't sought again, found or not.
    if (!soughtId || foundId.current === soughtId) return undefined;
    const controller = new AbortController();
    const { signal } = controller;
    find(soughtId, signal).then(
      (found) => {
        // The id has changed or the component is gone. Leaving before the id is recorded allows a
        // later search for it.
        if (signal.aborted) return;
        foundId.current = soughtId;
        if (!found) return;
        const { view, position } = found;
        // Position 207 at 20 a page is on page floor(207 / 20) + 1 = 11. The source goes back to
        // "ALL" because the position was counted without a source filter.
        setFilter(({ pageSize }) => ({
          view,
          source: "ALL",
          pageSize,
          page: Math.floor(position / pageSize) + 1,
        }));
      },
      // The list shows the failure of its own load.
      () => undefined,
    );
    return () => controller.abort();
  }, [soughtId]);

  const invalidates = [["notifications"]] as const;
  const one = useMutation(
    ({ action, id }: { action: ItemAction; id: string }) => actions.change(action, id),
    {
      invalidates,
      concurrent: true,
    },
  );
  const all = useMutation(actions.changeAll, { invalidates });
  return {
    query,
    filter,
    // Any change returns to page 1 unless it names a page itself, as the later spread wins.
    setFilter: (change: Partial<Filter>) => setFilter({ ...filter, page: 1, ...change }),
    // Returns the outcome, which the page awaits before it clears its selection.
    change: (action: ItemAction, id: string) => one.run({ action, id }),
    // Several changes can be pending at once, so each item asks for its own id.
    isChanging: (id: string) => one.pendingInputs.some((input) => input.id === id),
    busy: all.isPending,
    markAllRead: () => all.mutate("markAllRead"),
    async archiveAll() {
      const title = t("notificationCenter.archiveAll");
      const description = t("notificationCenter.archiveAllHint");
      if (await confirm({ title, description, confirmLabel: title })) all.mutate("archiveAll");
    },
  };
}

export type NotificationCenter = ReturnType<typeof useNotificationCenter>;
