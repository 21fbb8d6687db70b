import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { loadNoticePermission, showInboxNotice, type NoticeContext } from "./context.ts";
import { lastLook, lookRegularly } from "./elsewhere.ts";
import { standingReminders } from "./unread.ts";

const UNREAD_REMINDERS = { page: 1, pageSize: 50, unreadOnly: true, source: "REMINDER" } as const;

/** The workspaces of which this window has told what came due while it was closed. */
const toldWorkspaces = new Set<string>();

/** A reminder is for its time, also if its user is in another workspace by then. `onUntold` gets those that the system doesn't show. */
export function watchRemindersElsewhere(
  context: NoticeContext,
  onUntold: (reminders: readonly InboxNotification[]) => void,
): void {
  const { bridge, workspaceId, elsewhere, startedAt, signal } = context;
  const since = toldWorkspaces.has(workspaceId) ? startedAt : 0;
  for (const id of [workspaceId, elsewhere?.shownWorkspaceId]) if (id) toldWorkspaces.add(id);
  /** Those that the system has shown, also in an earlier start. What stands in the window does so until it is closed. */
  const last = lastLook("reminders", context);
  const told = new Set(last.found());

  lookRegularly(signal, async () => {
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD_REMINDERS);
    const standing = standingReminders(items, Date.now());
    const due = standing.filter(({ id, occurredAt }) => Date.parse(occurredAt) > since && !told.has(id));
    if (due.length === 0) return;
    const permission = await loadNoticePermission(context);
    if (signal.aborted) return;
    for (const { id } of due) told.add(id);
    if (permission === "granted") last.keep(standing.map(({ id }) => id));
    else onUntold(due);
    if (permission !== undefined) for (const item of due) await showInboxNotice(context, item);
  });
}
