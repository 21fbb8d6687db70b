/*
 * Holds the comments and timeline of one work item in a store and keeps them current from events.
 * An event carries just an id, so it is noted in changedIds, and a delayed refresh reads the
 * newest page and, if needed, older ones. mergePage fits each page into what is held, for new
 * items, older items or plain updates. Changes of delegations go out through a signal of their own
 * and leave the store alone.
 */
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import {
  COLLABORATION_DONE_CURSOR,
  type CollaborationPage,
  type WorkCollaborationSnapshot,
  type WorkCommentItem,
  type WorkTimelineEntry,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { coalesce } from "../../../data/coalesce.ts";
import { createSignal } from "../../../data/signal.ts";
import { createStore } from "../../../data/store.ts";
import type { CollaborationPort } from "../ports.ts";

export const FEED_REFRESH_DELAY_MS = 120;

const EMPTY = { items: [], hasMore: false };

const idOf = (item: WorkCommentItem | WorkTimelineEntry) =>
  "comment" in item ? item.comment.id : item.eventId;
/**
 * A page without more to read, or without a cursor, gives the done cursor, which asks for nothing
 * further of that list.
 */
const cursorOf = ({ hasMore, nextCursor }: CollaborationPage<unknown>) =>
  (hasMore && nextCursor) || COLLABORATION_DONE_CURSOR;

/** Keeps the old object if nothing differs, so that its row doesn't render again. */
export const keepIfEqual = <Value>(old: Value | undefined, next: Value): Value =>
  old !== undefined && JSON.stringify(old) === JSON.stringify(next) ? old : next;

/** Updates the items that are known, and puts the others at the given end. Nothing is ever removed. */
function mergePage<Item extends WorkCommentItem | WorkTimelineEntry>(
  known: CollaborationPage<Item>,
  page: CollaborationPage<Item>,
  end: "latest" | "earlier" | "none",
): CollaborationPage<Item> {
  // Items that are already held are taken out below, so what remains in the map is new. With 3, 4,
  // 5 held and a page of 4, 5, 6, only 6 remains and goes to the end.
  const fresh = new Map(page.items.map((item) => [idOf(item), item]));
  const updated = known.items.map((item) => {
    const next = fresh.get(idOf(item));
    fresh.delete(idOf(item));
    // Replies may overtake each other: if version 4 is held, an incoming version 3 is ignored. An
    // equal version is accepted, and timeline entries carry no version to compare.
    const isOlder =
      next && "comment" in next && "comment" in item && next.comment.version < item.comment.version;
    return next && !isOlder ? keepIfEqual(item, next) : item;
  });
  if (end === "none") return { ...known, items: updated };
  // Takes hasMore and the cursor from the older page, so that the next read goes on from there.
  if (end === "earlier") return { ...page, items: [...fresh.values(), ...updated] };
  // Without an overlap, more than a page may have arrived in between.
  if (page.hasMore && fresh.size === page.items.length) return page;
  // Keeps the held cursor, since new items at the end don't change how far back has been read.
  return { ...known, items: [...updated, ...fresh.values()] };
}

/** The comments and changes that have been read, kept current while `follow` runs. */
export function createCollaborationFeed(port: CollaborationPort) {
  const store = createStore<
    Omit<WorkCollaborationSnapshot, "currentActorId"> & { readonly isLoaded: boolean }
  >({
    comments: EMPTY,
    timeline: EMPTY,
    subscribers: [],
    orchestrationRuns: [],
    isLoaded: false,
  });
  const delegationsChanged = createSignal();
  const changedIds = new Set<string>();
  const has = (commentId: string) => store.get().comments.items.some((item) => idOf(item) === commentId);

  function merge(snapshot: WorkCollaborationSnapshot): void {
    const { comments, timeline, subscribers, orchestrationRuns } = store.get();
    store.set({
      comments: mergePage(comments, snapshot.comments, "latest"),
      timeline: mergePage(timeline, snapshot.timeline, "latest"),
      subscribers: keepIfEqual(subscribers, snapshot.subscribers),
      orchestrationRuns: keepIfEqual(orchestrationRuns, snapshot.orchestrationRuns),
      isLoaded: true,
    });
  }

  /** An event names only the comment, which may be on any page: read back until it has been seen. */
  const refresh = coalesce(async () => {
    // Only comments already held are searched for. One that isn't would otherwise send the loop
    // through all older pages for something nobody has loaded.
    const wanted = new Set([...changedIds].filter(has));
    // Cleared before the request: an id that arrives while it runs stays in the set for the next
    // refresh.
    changedIds.clear();
    const latest = await port.refresh();
    merge(latest);
    // Ends when the wanted comments have been seen, or when there are no more pages, as for a
    // comment that no longer exists.
    for (let page = latest.comments; ;) {
      for (const item of page.items) wanted.delete(idOf(item));
      if (wanted.size === 0 || !page.hasMore) return;
      // The done cursor for the timeline keeps these extra reads to the comments.
      page = (await port.refresh(cursorOf(page), COLLABORATION_DONE_CURSOR)).comments;
      // With "none", unknown older items on the page are dropped and the cursor stays, so
      // loadEarlier later goes on from where it was.
      store.set({ comments: mergePage(store.get().comments, page, "none") });
    }
  }, FEED_REFRESH_DELAY_MS);

  // Without an id it still refreshes, which brings the newest page.
  function refreshComment(commentId: string | undefined): void {
    if (commentId) changedIds.add(commentId);
    refresh();
  }

  async function loadEarlier(): Promise<void> {
    const before = store.get();
    const page = await port.refresh(cursorOf(before.comments), cursorOf(before.timeline));
    const { comments, timeline } = store.get();
    // If the start of either list moved during the request, this page no longer joins on to it and
    // is dropped.
    if (cursorOf(comments) !== cursorOf(before.comments) || cursorOf(timeline) !== cursorOf(before.timeline))
      return;
    store.set({
      comments: mergePage(comments, page.comments, "earlier"),
      timeline: mergePage(timeline, page.timeline, "earlier"),
    });
  }

  return {
    store,
    merge,
    refreshComment,
    loadEarlier,
    onDelegationsChanged: delegationsChanged.subscribe,
    async loadUntil(commentId: string): Promise<void> {
      // Stops at the comment or at the beginning of the list, so an unknown id ends too, after all
      // pages have been read.
      while (!has(commentId) && cursorOf(store.get().comments) !== COLLABORATION_DONE_CURSOR)
        await loadEarlier();
    },
    follow: () =>
      port.subscribe(
        (event) => {
          const isDelegation = payloadString(event, "delegationId") !== undefined;
          // Parts of the work end with the task in which they were done.
          if (isDelegation || isOneOf(event.eventType, ["STATUS_CHANGED", "RELATIVE_CHANGED"]))
            delegationsChanged.emit();
          if (!isDelegation) refreshComment(payloadString(event, "commentId"));
        },
        () => {
          // No comment is named here, so the first one held, the oldest, counts as changed.
          // Reading back until it has been seen updates everything after it on the way.
          refreshComment(store.get().comments.items[0]?.comment.id);
          delegationsChanged.emit();
        },
      ),
  };
}

export type CollaborationFeed = ReturnType<typeof createCollaborationFeed>;
