import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { loadNoticePermission, showInboxNotice, type NoticeContext } from "./context.ts";
import { lookRegularly } from "./elsewhere.ts";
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
  const told = new Set<string>();

  lookRegularly(signal, async () => {
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD_REMINDERS);
    const due = standingReminders(items, Date.now()).filter(
      ({ id, occurredAt }) => Date.parse(occurredAt) > since && !told.has(id),
    );
    if (due.length === 0) return;
    const permission = await loadNoticePermission(context);
    if (signal.aborted) return;
    for (const { id } of due) told.add(id);
    if (permission !== "granted") onUntold(due);
    if (permission !== undefined) for (const item of due) await showInboxNotice(context, item);
  });
}
