import type { InboxNotification, NotificationPreferences } from "@corvane/client-sdk/inbox/types.ts";
import { isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { UnreadChat } from "../../../shared/groupChats/requests.ts";
import { isToldOutside } from "../systemNotifications.ts";
import { messageLine } from "./chatMessages.ts";
import { ignore, loadNoticePreferences, showInboxNotice, showNotice, type NoticeContext } from "./context.ts";
import { isReminder } from "./unread.ts";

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

/**
 * What the last look at a workspace has found, also in an earlier start: what comes while the application is closed is
 * news, too. It outlives a change between two others, and ends once the window is there, where its user sees what comes.
 */
export function lastLook(name: string, { actorId, workspaceId, elsewhere, signal }: NoticeContext) {
  const keyOf = (id: string | undefined) => `corvane.notices.${name}.${actorId}.${id}`;
  localStorage.removeItem(keyOf(elsewhere?.shownWorkspaceId));
  return {
    found(): readonly string[] | undefined {
      const stored = parseJson(localStorage.getItem(keyOf(workspaceId)) ?? "");
      return Array.isArray(stored) ? stored.filter(isString) : undefined;
    },
    keep(found: readonly string[]) {
      if (!signal.aborted) localStorage.setItem(keyOf(workspaceId), JSON.stringify(found));
    },
  };
}

/** What the system would tell of there, too. `watchWorkbench` tells of conversations, and reminders come by themselves. */
const isToldOf =
  (preferences: Pick<NotificationPreferences, "enabledChannels">) =>
  (item: InboxNotification): boolean =>
    !isReminder(item) && isToldOutside(item, preferences, false, ["WORKBENCH_SESSION"]);

/** Agents that stand still until they get an answer, then colleagues who ask for one or for work. */
const urgencyOf = ({ asks, kind }: InboxNotification): number => {
  if (asks) return 2;
  return kind === "MENTION" || kind === "ASSIGNMENT" ? 1 : 0;
};

/** Tells of what comes into the inbox of a workspace while its user is in another one. */
export function watchInboxElsewhere(context: NoticeContext): void {
  const { bridge, workspaceId, signal } = context;
  /** The time of the latest entry, by the clock of the control plane. */
  const last = lastLook("inbox", context);

  lookRegularly(signal, async () => {
    const { items } = await bridge.inbox.listNotificationsPage(workspaceId, UNREAD);
    const [known] = last.found() ?? [];
    const news = known === undefined ? [] : items.filter(({ occurredAt }) => occurredAt > known);
    const preferences = news.length > 0 && (await loadNoticePreferences(context));
    // What couldn't be told for lack of a connection is looked at again.
    last.keep([known ?? "", ...items.map(({ occurredAt }) => occurredAt)].sort().slice(-1));
    if (!preferences) return;
    const chosen = news
      .filter(isToldOf(preferences))
      .toSorted((one, other) => urgencyOf(other) - urgencyOf(one))
      .slice(0, MAX_AT_ONCE);
    // The last one stands on top.
    for (const item of chosen.toReversed()) await showInboxNotice(context, item).catch(ignore);
  });
}

/** Colleagues who write to the user, or name them in a room, wait for an answer. Agents, and whoever answers them there, have found one. */
export function watchChatsElsewhere(context: NoticeContext): void {
  const { bridge, workspaceId, elsewhere, signal, current } = context;
  const last = lastLook("chats", context);

  lookRegularly(signal, async () => {
    const chats = await bridge.groupChats.listUnread(workspaceId);
    const known = last.found();
    const news = chats.filter(({ newsId }) => known?.includes(newsId) === false);
    const preferences = news.length > 0 && (await loadNoticePreferences(context));
    last.keep(chats.map(({ newsId }) => newsId));
    if (!preferences) return;
    const { WORK_MESSAGE, MENTION } = preferences.enabledChannels;
    const isWanted = ({ isMention }: UnreadChat) =>
      WORK_MESSAGE.includes("DESKTOP") || (isMention && MENTION.includes("DESKTOP"));
    for (const { id, channel, title, content, textKind } of news.filter(isWanted).slice(0, MAX_AT_ONCE))
      await showNotice(context, {
        notificationId: crypto.randomUUID(),
        kind: "WORK_MESSAGE",
        categoryLabel: elsewhere?.name ?? "",
        title,
        body: await messageLine(current().t, content, textKind),
        target: { type: channel === "DIRECT" ? "DIRECT_CHAT" : "GROUP_CHAT", id },
      }).catch(ignore);
  });
}
