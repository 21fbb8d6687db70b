import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { createDesktopTodayCompanionNotifications } from "../../todayHome/companionNotices.ts";
import { ignore, loadNoticePreferences, type NoticeContext } from "./context.ts";

const MESSAGES = 20;

/** Announces what the companion says of its own accord, such as new moments. */
export function watchCompanion(context: NoticeContext): void {
  const { bridge, workspaceId, startedAt, signal, current } = context;
  const { productSettings, shell } = bridge;
  const announced = new Set<string>();
  const inTurn = createSerialQueue();

  async function announce(): Promise<void> {
    if (signal.aborted || !(await loadNoticePreferences(context))) return;
    const { items } = await productSettings.listTodayCompanionMessages(workspaceId, 1, MESSAGES);
    const news = items.filter(
      ({ id, read, createdAt }) => !read && !announced.has(id) && Date.parse(createdAt) > startedAt,
    );
    const { t, workspaceSlug } = current();
    const notices = createDesktopTodayCompanionNotifications(shell, {
      workspaceSlug,
      categoryLabel: t("todayHome.proactiveMessages"),
      deliverMoment: (messageId) => productSettings.deliverTodayMomentNotification(workspaceId, messageId),
    });
    for (const message of news.toReversed()) {
      if (signal.aborted) return;
      announced.add(message.id);
      await notices.show(message, message.title, message.body).catch(ignore);
    }
  }

  const onMessages = () => void inTurn(announce).catch(ignore);
  addEventListener(todaySignalEvent("messages"), onMessages, { signal });
}
