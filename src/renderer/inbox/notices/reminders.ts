import { loadNoticePermission, type NoticeContext } from "./context.ts";
import { lookRegularly, tellOfElsewhere } from "./elsewhere.ts";
import { standingReminders } from "./unread.ts";

const UNREAD_REMINDERS = { page: 1, pageSize: 50, unreadOnly: true, source: "REMINDER" } as const;

/** The workspaces of which this window has told what came due while it was closed. */
const toldWorkspaces = new Set<string>();

/** A reminder is for its time, also if its user is in another workspace by then. */
export function watchRemindersElsewhere(context: NoticeContext): void {
  const { bridge, workspaceId, elsewhere, startedAt, signal } = context;
  const since = toldWorkspaces.has(workspaceId) ? startedAt : 0;
  for (const id of [workspaceId, elsewhere?.shownWorkspaceId]) if (id) toldWorkspaces.add(id);
  const told = new Set<string>();

  lookRegularly(signal, async () => {
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD_REMINDERS);
    const due = standingReminders(items, Date.now()).filter(
      ({ id, occurredAt }) => Date.parse(occurredAt) > since && !told.has(id),
    );
    // There, one that the system may not show stands in the window. Here, its user would miss it.
    if (due.length === 0 || !(await loadNoticePermission(context))) return;
    for (const item of due) {
      told.add(item.id);
      await tellOfElsewhere(context, item, "SUBSCRIPTION");
    }
  });
}
