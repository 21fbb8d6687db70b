import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import type { DesktopSystemNotification } from "../../../shared/notifications/types.ts";
import { inboxNotificationTarget } from "../systemNotifications.ts";
import { ignore, isNoticeEnabled, loadNotificationTexts, showNotice, type NoticeContext } from "./context.ts";

const LOOK_INTERVAL_MS = 30_000;
const UNREAD = { page: 1, pageSize: 50, unreadOnly: true } as const;
/** As after a weekend. The others are in the inbox there. */
const MAX_AT_ONCE = 3;

/** The events of another workspace don't come here. */
export function lookRegularly(signal: AbortSignal, look: () => Promise<void>): void {
  const lookNow = () => void (navigator.onLine && look().catch(ignore));
  const timer = setInterval(lookNow, LOOK_INTERVAL_MS);
  signal.addEventListener("abort", () => clearInterval(timer));
  lookNow();
}

export async function tellOfElsewhere(
  context: NoticeContext,
  item: InboxNotification,
  kind: DesktopSystemNotification["kind"],
): Promise<void> {
  const { notificationLine } = await loadNotificationTexts();
  await showNotice(context, {
    notificationId: item.id,
    kind,
    categoryLabel: context.elsewhere?.name ?? "",
    title: notificationLine(item.title, item),
    body: notificationLine(item.body, item),
    target: inboxNotificationTarget(item),
  });
}

/** Agents, flows and colleagues that need them, or have done what they wait for. `watchWorkbench` tells of conversations. */
function concernsThem(
  item: InboxNotification,
): item is InboxNotification & { readonly kind: "MENTION" | "EXECUTION" } {
  const { kind, context } = item;
  return kind === "MENTION" || (kind === "EXECUTION" && context?.["type"] !== "WORKBENCH_SESSION");
}

/** Tells of what comes into the inbox of a workspace while its user is in another one. */
export function watchInboxElsewhere(context: NoticeContext): void {
  const { bridge, workspaceId, signal } = context;
  /** By the clock of the control plane. */
  let latest: string | undefined;

  lookRegularly(signal, async () => {
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD);
    const known = latest;
    latest = [latest ?? "", ...items.map(({ occurredAt }) => occurredAt)].sort().at(-1);
    if (known === undefined) return;
    const news = items.filter(({ occurredAt }) => occurredAt > known).filter(concernsThem);
    for (const item of news.slice(0, MAX_AT_ONCE).toReversed())
      if (await isNoticeEnabled(context, item.kind))
        await tellOfElsewhere(context, item, item.kind).catch(ignore);
  });
}
