import { createNotificationRefresh } from "@corvane/client-sdk/inbox/refresh.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { isCount, isOneOf, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { InboxSystemNotificationState, isToldOutside } from "../systemNotifications.ts";
import { NOTIFICATION_READ_EVENT } from "../windowEvents.ts";
import { ignore, loadNoticePreferences, showInboxNotice, type NoticeContext } from "./context.ts";

const FALLBACK_POLL_MS = 4000;
const REMINDER_STANDS_MS = 7 * 24 * 60 * 60_000;
const MAX_REMINDERS = 3;
const BURST_MS = 60_000;
const MAX_OF_BURST = 3;
const FIRST_UNREAD_PAGE = { page: 1, pageSize: 100, unreadOnly: true };

export interface UnreadListener {
  /** `inMyWork` of them are about tasks, each of which counts once, or agents that wait elsewhere; a read doesn't tell. */
  readonly onCount: (count: number, inMyWork?: number) => void;
  /** The first unread page; empty after a failed load. */
  readonly onItems: (items: readonly InboxNotification[]) => void;
  /** Due reminders that the system has not shown, the newest first. */
  readonly onReminders: (items: readonly InboxNotification[]) => void;
}

export const isReminder = ({ targetType }: InboxNotification) => targetType === "TODAY_REMINDER";

/** The latest of each reminder. What has waited longer, or is more than fits the window, is in the inbox. */
export function standingReminders(
  items: readonly InboxNotification[],
  now: number,
): readonly InboxNotification[] {
  const due = items
    .filter((item) => isReminder(item) && now - Date.parse(item.occurredAt) < REMINDER_STANDS_MS)
    .sort((one, other) => other.occurredAt.localeCompare(one.occurredAt));
  return due
    .filter(({ targetId }, index) => due.findIndex((each) => each.targetId === targetId) === index)
    .slice(0, MAX_REMINDERS);
}

/** Keeps the unread count current and announces inbox items as they arrive. */
export function watchUnread(context: NoticeContext, { onCount, onItems, onReminders }: UnreadListener) {
  const { bridge, workspaceId, startedAt, signal } = context;
  const baseline = new InboxSystemNotificationState(startedAt);
  const shownBySystem = new Set<string>();
  let revision = 0;
  /** When the system told of each task and document last, and as part of what. */
  const told = new Map<string | undefined, { readonly at: number; readonly burst: string }>();

  /**
   * Somebody can change or hand over hundreds of them at once. After the first few, others know where to look. Of those,
   * they hear how it goes on. Whoever has heard of changes still hears of what is handed over.
   */
  function isOfBurst({ kind, targetType, targetId }: InboxNotification): boolean {
    if (!isOneOf(kind, ["SUBSCRIPTION", "ASSIGNMENT", "INVITATION"])) return false;
    if (!isOneOf(targetType, ["WORK_ITEM", "KNOWLEDGE_DOCUMENT"])) return false;
    const now = Date.now();
    for (const [id, { at }] of told) if (now - at >= BURST_MS) told.delete(id);
    const { burst } = told.get(targetId) ?? { burst: `${kind} ${targetType}` };
    const count = [...told.values()].filter((each) => each.burst === burst).length;
    if (!told.has(targetId) && count >= MAX_OF_BURST) return true;
    told.set(targetId, { at: now, burst });
    return false;
  }

  function setCount(count: number, inMyWork?: number): void {
    onCount(count, inMyWork);
    bridge.shell.setUnreadBadge(count).catch(ignore);
  }

  async function announce(items: readonly InboxNotification[]): Promise<void> {
    const preferences = items.length > 0 && (await loadNoticePreferences(context));
    if (!preferences) return;
    const subjects = new Set<string>();
    for (const item of items) {
      const { kind, targetId, body } = item;
      if (!isToldOutside(item, preferences, document.hasFocus()) || isOfBurst(item)) continue;
      // After a sleep, all that an automation has brought comes at once, the newest first. A task's new status, which has
      // no text, hides nothing that somebody has said there.
      if (kind === "SUBSCRIPTION" && targetId !== undefined) {
        const subject = `${targetId} ${body !== ""}`;
        if (subjects.has(subject)) continue;
        subjects.add(subject);
      }
      // An item is offered only once, so one that the host refuses must not take the others with it.
      await showInboxNotice(context, item).then(
        () => preferences.isPermitted && shownBySystem.add(item.id),
        ignore,
      );
    }
  }

  async function load(): Promise<void> {
    const startedAtRevision = revision;
    try {
      const page = await bridge.inbox.listNotificationsPage(workspaceId, FIRST_UNREAD_PAGE);
      const { items, unreadCount } = page;
      if (signal.aborted) return;
      // The read's count is newer, but this page may have held news.
      if (revision !== startedAtRevision) return scheduler.invalidate();
      onItems(items);
      const workItems = items.filter(({ targetType }) => targetType === "WORK_ITEM");
      const unreadTasks = page.unreadWorkItems ?? new Set(workItems.map(({ targetId }) => targetId)).size;
      setCount(unreadCount, unreadTasks + items.filter(({ asks }) => asks !== undefined).length);
      try {
        await announce(baseline.observe(items));
      } finally {
        if (!signal.aborted)
          onReminders(standingReminders(items, Date.now()).filter(({ id }) => !shownBySystem.has(id)));
      }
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
