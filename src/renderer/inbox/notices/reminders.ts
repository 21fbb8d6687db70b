import { inboxNotificationTarget } from "../systemNotifications.ts";
import {
  ignore,
  loadNotificationTexts,
  loadNoticePreferences,
  showNotice,
  type NoticeContext,
} from "./context.ts";
import { standingReminders } from "./unread.ts";

const LOOK_INTERVAL_MS = 30_000;
const UNREAD_REMINDERS = { page: 1, pageSize: 50, unreadOnly: true, source: "REMINDER" } as const;

/** The workspaces of which this window has told what came due while it was closed. */
const toldWorkspaces = new Set<string>();

/** A reminder is for its time, also if its user is in another workspace by then. */
export function watchRemindersElsewhere(context: NoticeContext): void {
  const { bridge, workspaceId, elsewhere, startedAt, signal } = context;
  const since = toldWorkspaces.has(workspaceId) ? startedAt : 0;
  for (const id of [workspaceId, elsewhere?.shownWorkspaceId]) if (id) toldWorkspaces.add(id);
  const told = new Set<string>();

  async function look(): Promise<void> {
    if (!navigator.onLine) return;
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD_REMINDERS);
    const due = standingReminders(items, Date.now()).filter(
      ({ id, occurredAt }) => Date.parse(occurredAt) > since && !told.has(id),
    );
    if (due.length === 0 || !(await loadNoticePreferences(context))) return;
    const { notificationLine } = await loadNotificationTexts();
    for (const item of due) {
      told.add(item.id);
      await showNotice(context, {
        notificationId: item.id,
        kind: "SUBSCRIPTION",
        categoryLabel: elsewhere?.name ?? "",
        title: notificationLine(item.title, item),
        body: notificationLine(item.body, item),
        target: inboxNotificationTarget(item),
      });
    }
  }

  const lookNow = () => void look().catch(ignore);
  const timer = setInterval(lookNow, LOOK_INTERVAL_MS);
  signal.addEventListener("abort", () => clearInterval(timer));
  lookNow();
}
