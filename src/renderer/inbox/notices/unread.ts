import { createNotificationRefresh } from "@corvane/client-sdk/inbox/refresh.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { isCount, valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  inboxNotificationCategoryKey,
  inboxNotificationTarget,
  InboxSystemNotificationState,
  shouldShowInboxSystemNotification,
} from "../systemNotifications.ts";
import { NOTIFICATION_READ_EVENT } from "../windowEvents.ts";
import { ignore, loadDisplayText, loadNoticePreferences, showNotice, type NoticeContext } from "./context.ts";

const FALLBACK_POLL_MS = 4000;
const FIRST_UNREAD_PAGE = { page: 1, pageSize: 100, unreadOnly: true };

export interface UnreadListener {
  readonly onCount: (count: number) => void;
  /** The first unread page; empty after a failed load. */
  readonly onItems: (items: readonly InboxNotification[]) => void;
}

/** Keeps the unread count current and announces inbox items as they arrive. */
export function watchUnread(context: NoticeContext, { onCount, onItems }: UnreadListener) {
  const { bridge, workspaceId, startedAt, signal, current } = context;
  const baseline = new InboxSystemNotificationState(startedAt);
  let revision = 0;

  function setCount(count: number): void {
    onCount(count);
    bridge.shell.setUnreadBadge(count).catch(ignore);
  }

  async function announce(items: readonly InboxNotification[]): Promise<void> {
    const preferences = items.length > 0 && (await loadNoticePreferences(context));
    if (!preferences) return;
    for (const item of items) {
      const { kind } = item;
      if (kind === "ASSIGNMENT" || !shouldShowInboxSystemNotification(item, preferences, document.hasFocus()))
        continue;
      const displayText = await loadDisplayText();
      // An item is offered only once, so one that the host refuses must not take the others with it.
      await showNotice(context, {
        notificationId: item.id,
        kind,
        categoryLabel: current().t(inboxNotificationCategoryKey(item)),
        title: displayText(item.title),
        body: displayText(item.body),
        target: inboxNotificationTarget(item),
      }).catch(ignore);
    }
  }

  async function load(): Promise<void> {
    const startedAtRevision = revision;
    try {
      const { items, unreadCount } = await bridge.inbox.listNotificationsPage(workspaceId, FIRST_UNREAD_PAGE);
      if (signal.aborted) return;
      // The read's count is newer, but this page may have held news.
      if (revision !== startedAtRevision) return scheduler.invalidate();
      onItems(items);
      setCount(unreadCount);
      await announce(baseline.observe(items));
    } catch (error) {
      if (!signal.aborted) onItems([]);
      throw error;
    }
  }

  function onRead(event: Event): void {
    const [reported, count] = ["workspaceId", "unreadCount"].map((key) =>
      valueAt((event as CustomEvent).detail, key),
    );
    if (reported !== undefined && reported !== workspaceId) return;
    if (!isCount(count)) return scheduler.resume();
    revision += 1;
    setCount(count);
  }

  const scheduler = createNotificationRefresh({
    load,
    isAvailable: () => navigator.onLine,
    fallbackMs: FALLBACK_POLL_MS,
  });
  const listeners = {
    [NOTIFICATION_READ_EVENT]: onRead,
    online: scheduler.resume,
    offline: scheduler.resume,
  };
  for (const [name, listener] of Object.entries(listeners)) addEventListener(name, listener, { signal });
  signal.addEventListener("abort", () => scheduler.dispose());
  scheduler.resume();
  return scheduler;
}
