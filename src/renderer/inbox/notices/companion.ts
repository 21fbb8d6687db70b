/*
 * Listens for two window events, one for new companion messages and one for a finished brief
 * edition, and passes both to the system's notices. Work that shows something goes through one
 * serial queue, so passes never overlap. Messages are filtered by age, read state and what was
 * announced before; editions go through a delivery runner that claims them first. An edition also
 * starts a minute timer if the quiet hours end soon, for a second attempt then. The abort signal
 * ends listeners, timer and loops.
 */
import type { TodayCompanionMessage } from "@corvane/client-sdk/todayHome/companionMessages.ts";
import type { TodayBriefNotice } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import { createNoticeDeliveryRunner } from "@corvane/client-sdk/todayHome/brief/noticeDelivery.ts";
import { nextMorningEveningTime } from "@corvane/client-sdk/todayHome/nextTime.ts";
import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { createDesktopTodayCompanionNotifications } from "../../todayHome/companionNotices.ts";
import { BRIEF_READY_EVENT, type BriefReadyDetail } from "../../todayHome/brief/readyEvent.ts";
import {
  ignore,
  isBeingRead,
  loadNoticePreferences,
  showNotice,
  wasToldLately,
  type NoticeContext,
} from "./context.ts";

const MESSAGES = 20;
const MINUTE_MS = 60_000;
/** No older edition is handed out. What there is by then is the next one, which may have been read. */
const NEWS_MS = 6 * 60 * MINUTE_MS;

/** Whether its member has before them what it tells of, or has just been told of that. */
function isKnown(context: NoticeContext, { sourceRef }: TodayCompanionMessage): boolean {
  // "WORK_ITEM:42" gives "42". A missing subject becomes the text "undefined", which doesn't
  // match, so the message counts as unknown and is announced.
  const [, id] = /^(?:WORK_ITEM|DOCUMENT):(.+)$/.exec(String(sourceRef?.["subject"])) ?? [];
  return id !== undefined && (wasToldLately(id) || isBeingRead(context, { type: "WORK_ITEM", id }));
}

/** Announces what the companion says of its own accord, such as new moments and editions of the brief. */
export function watchCompanion(context: NoticeContext): void {
  const { bridge, workspaceId, startedAt, signal, current } = context;
  const { productSettings, shell } = bridge;
  const announced = new Set<string>();
  // Without turns, a second signal could list messages that the first pass has chosen but not yet
  // marked, and show them twice.
  const inTurn = createSerialQueue();

  // Set by the latest edition event and read when the runner shows its notice. While it is empty,
  // the edition's name stands in.
  let headline = "";
  const deliverEdition = createNoticeDeliveryRunner<TodayBriefNotice>(
    (call) => productSettings.todayBriefEdition(workspaceId, call as never),
    async ({ id, kind }) => {
      const { t } = current();
      await showNotice(context, {
        notificationId: id,
        kind: "SUBSCRIPTION",
        categoryLabel: t("todayHome.proactiveMessages"),
        title: t("todayBrief.ready", { edition: t(`todayBrief.${kind}`) }),
        body: headline || t(`todayBrief.${kind}`),
        target: { type: "TODAY_COMPANION", id },
      });
      // showNotice returns quietly after an abort, so this result is how the runner learns of it.
      return !signal.aborted;
    },
  );

  // Made anew for each pass, so that language and workspace slug are the current ones. The runner
  // is shared by all passes.
  const createNotices = () => {
    const { t, workspaceSlug } = current();
    return createDesktopTodayCompanionNotifications(shell, {
      workspaceSlug,
      categoryLabel: t("todayHome.proactiveMessages"),
      deliverMoment: (messageId) => productSettings.deliverTodayMomentNotification(workspaceId, messageId),
      deliverEdition,
    });
  };

  async function announce(): Promise<void> {
    if (signal.aborted || !(await loadNoticePreferences(context))) return;
    const { items } = await productSettings.listTodayCompanionMessages(workspaceId, 1, MESSAGES);
    const news = items.filter(
      ({ id, read, createdAt }) => !read && !announced.has(id) && Date.parse(createdAt) > startedAt,
    );
    const notices = createNotices();
    for (const message of news.toReversed()) {
      if (signal.aborted) return;
      // Marked before it is shown or skipped: neither a failed notice nor one its member already
      // knew of is tried again by this watcher.
      announced.add(message.id);
      if (isKnown(context, message)) continue;
      await notices.show(message, message.title, message.body).catch(ignore);
    }
  }

  const onMessages = () => void inTurn(announce).catch(ignore);
  addEventListener(todaySignalEvent("messages"), onMessages, { signal });

  async function announceEdition(): Promise<void> {
    if (signal.aborted || !(await loadNoticePreferences(context))) return;
    await createNotices().flush();
  }
  let timer: ReturnType<typeof setInterval> | undefined;
  signal.addEventListener("abort", () => clearInterval(timer));
  /** No edition is handed out in the quiet hours. By their end, another desktop may have told of it. */
  async function announceAfterQuietHours(isShown: () => boolean): Promise<void> {
    const { timeZone, quietEnd } = await productSettings.getTodayCompanionPolicy(workspaceId);
    const schedule = { timeZone, morningAt: quietEnd, eveningAt: null };
    // Without a next time the end is Infinity, which the check below turns away like any end too
    // far off.
    const end = nextMorningEveningTime(schedule, Date.now()) ?? Infinity;
    // Nothing is awaited between here and setInterval, so even overlapping calls leave one timer
    // at most.
    clearInterval(timer);
    // The abort may have come while the policy was loading, when there was no timer for its
    // listener to clear.
    if (signal.aborted || end - Date.now() > NEWS_MS) return;
    // A single long timer would be late by as long as the computer sleeps.
    timer = setInterval(() => {
      if (Date.now() < end) return;
      clearInterval(timer);
      if (!isShown()) void inTurn(announceEdition).catch(ignore);
    }, MINUTE_MS);
  }
  const onEdition = (event: Event) => {
    const { detail } = event as CustomEvent<BriefReadyDetail>;
    ({ headline } = detail);
    void inTurn(announceEdition).catch(ignore);
    // Not queued, so a slow announcement doesn't delay the wait for the quiet hours' end.
    void announceAfterQuietHours(detail.isShown).catch(ignore);
  };
  addEventListener(BRIEF_READY_EVENT, onEdition, { signal });
}
