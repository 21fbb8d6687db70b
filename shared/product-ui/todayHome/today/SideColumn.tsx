/*
 * Builds the column of news: coming reminders and editions, the newest moment, and one switchable
 * list of recent conversations, activity or notifications. The first two panels return undefined
 * when they have nothing to show, so no empty heading is left behind. Recent turns three different
 * record shapes into Entry, which lets EntryList load and draw rows without knowing their origin.
 * The moment and the recent list are queried only while the document tab is visible, and each
 * query names the source event that makes its data stale.
 */
import { notificationLine } from "@corvane/client-sdk/inbox/notificationText.ts";
import { literalLine } from "@corvane/client-sdk/text/literalText.ts";
import { nextTodayBriefEditions } from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useState, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { TimeLine } from "../../components/lists/TimeLine.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useNow } from "../../components/text/useNow.ts";
import type { InvalidationSource } from "../../data/invalidation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useActivityText } from "../../myWork/activityText.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { useBriefSchedule } from "../brief/useBrief.ts";
import { useTodayHome } from "../context.ts";
import { MOMENTS_KEY } from "../keys.ts";
import { nextTimes } from "../nextTimes.ts";
import { useReminders } from "../useReminders.ts";
import { useIsFirstDay } from "./FirstSteps.tsx";
import { PanelHeading } from "./PanelHeading.tsx";
import { useTasks } from "./useWaiting.ts";

const MINUTE_MS = 60_000;
const MAX_NEXT = 5;
const MAX_ENTRIES = 5;

/** Reminders and editions, the soonest first. */
function UpNext() {
  const t = useTranslate();
  const format = useFormat();
  const { briefSource, openSection, isOffered } = useTodayHome();
  const reminders = useReminders();
  const now = useNow(MINUTE_MS);
  const schedule = useBriefSchedule(briefSource?.archive);
  // Without a schedule the panel still works, with reminders alone. The kind serves as the id and
  // also picks the translated title.
  const editions = schedule
    ? nextTodayBriefEditions(schedule, now).map(({ kind, at }) => ({
        id: kind,
        at,
        title: t(`todayBrief.${kind}`),
      }))
    : [];
  // The cut comes after both kinds have gone through nextTimes, so reminders and editions share
  // the five places instead of having five each.
  const next = nextTimes(reminders.data?.items ?? [], now, editions).slice(0, MAX_NEXT);
  const failed = reminders.error !== undefined;
  // A failed load keeps the panel even with nothing to list, because the retry button sits in its
  // heading.
  if (next.length === 0 && !failed) return undefined;
  return (
    <section aria-labelledby="today-next">
      <PanelHeading
        id="today-next"
        title={t("todayHome.next")}
        onRetry={failed ? reminders.refetch : undefined}
        isMissing={!reminders.data}
      >
        {isOffered("reminders") && (
          <IconButton
            size="compact"
            icon={ChevronRight}
            label={t("todayHome.next.all")}
            onClick={() => openSection("reminders")}
          />
        )}
      </PanelHeading>
      <TimeLine entries={next.map(({ id, at, title }) => ({ id, title, time: format.dayTime(at, now) }))} />
    </section>
  );
}

/**
 * The pictures sit behind a dynamic import, so their code isn't needed until there is a moment
 * with something to show.
 */
const MomentPictures = lazyScreen(
  async () => (await import("../moments/MomentPictures.tsx")).MomentPictures,
  null,
);

/** The newest moment, with its first picture. */
function NewestMoment() {
  const t = useTranslate();
  const { momentsSource, openSection, openMoment, isOffered } = useTodayHome();
  const visible = useDocumentTabVisible();
  // Without a source `enabled` is false and invalidateOn is undefined, so the hook can be called
  // unconditionally, before the early return below, as React requires.
  const { data } = useQuery({
    key: [...MOMENTS_KEY, "newest"],
    enabled: visible && momentsSource !== undefined,
    invalidateOn: momentsSource && [momentsSource.onChanged],
    load: async () => momentsSource?.loadPage({ page: 1, pageSize: 10 }),
  });
  // Missing data and an empty page both leave post undefined, and then the whole panel is absent.
  const [post] = data?.items ?? [];
  if (!post || !momentsSource) return undefined;
  // Artwork takes the place of images. A post with three images and no artwork keeps the first; a
  // post with artwork keeps none, and its artwork is still passed on through the spread of post
  // below.
  const images = post.artwork ? [] : post.images.slice(0, 1);
  return (
    <section aria-labelledby="today-moment">
      <PanelHeading id="today-moment" title={t("todayMoments.title")}>
        {isOffered("moments") && (
          <IconButton
            size="compact"
            icon={ChevronRight}
            label={t("todayHome.recent.all")}
            onClick={() => openSection("moments")}
          />
        )}
      </PanelHeading>
      {(post.artwork || images.length > 0) && (
        <div className="mb-2 *:mt-0 [&_figcaption]:hidden">
          <MomentPictures key={post.id} post={{ ...post, images }} source={momentsSource} wanted />
        </div>
      )}
      <button
        type="button"
        data-home-item=""
        className="w-full rounded-sm text-left hover:text-accent-ink"
        onClick={() => openMoment(post.id)}
      >
        <span className="line-clamp-4">{literalLine(post.body)}</span>
        <RelativeTime value={post.publishedAt} className="text-sm text-muted" />
      </button>
    </section>
  );
}

interface Entry {
  readonly id: string;
  readonly title: string;
  /**
   * Shown as a relative time, unless a note takes its place.
   */
  readonly at: string;
  /** Below the title. */
  readonly preview?: string | undefined;
  /**
   * Any falsy value, such as the false that comes from a `condition && element` expression, falls
   * back to the time.
   */
  readonly note?: ReactNode;
  readonly onOpen: () => void;
}

/**
 * The name is part of the query key, so each list has data of its own. The load function isn't
 * part of the key; two lists with the same name would therefore share an entry. Recent also uses
 * the name as the React key, so a switch mounts a fresh component.
 */
function EntryList({
  name,
  load,
  onChanged,
  onShowAll,
}: {
  readonly name: string;
  readonly load: () => Promise<readonly Entry[]>;
  readonly onChanged: InvalidationSource;
  readonly onShowAll: () => void;
}) {
  const t = useTranslate();
  const { data, error, refetch } = useQuery({
    key: ["today", "recent", name],
    enabled: useDocumentTabVisible(),
    invalidateOn: [onChanged],
    load,
  });
  // Placeholders stand only until the first answer or failure. Later there are two kinds of
  // failure: with data the older rows stay below the message, without data the message stands
  // alone.
  if (!data && error === undefined) return <SkeletonRows count={3} className="h-8" />;
  return (
    <>
      {error !== undefined && (
        <p role="status" className="py-1 text-sm text-warning-ink">
          {t(data ? "todayHome.waiting.failed" : "todayHome.waiting.outOfReach")} ·{" "}
          <TextButton className="font-normal" onClick={refetch}>
            {t("common.retry")}
          </TextButton>
        </p>
      )}
      {data?.length === 0 && <p className="py-1 text-sm text-muted">{t("todayHome.recent.empty")}</p>}
      <ul>
        {data?.map(({ id, title, at, preview, note, onOpen }) => (
          <li key={id}>
            <button
              type="button"
              data-home-item=""
              className={cn(
                "flex min-h-8 w-full items-center gap-2 rounded-sm text-left hover:text-accent-ink",
                preview && "items-baseline py-1",
              )}
              onClick={onOpen}
            >
              <span className="min-w-0 grow">
                <span title={title} className="block truncate">
                  {title}
                </span>
                {preview && <span className="block truncate text-sm text-muted">{preview}</span>}
              </span>
              {note || <RelativeTime value={at} className="shrink-0 text-sm text-muted" />}
            </button>
          </li>
        ))}
      </ul>
      {data && data.length > 0 && (
        <TextButton className="text-sm font-normal text-muted" onClick={onShowAll}>
          {t("todayHome.recent.all")}
        </TextButton>
      )}
    </>
  );
}

/**
 * Sets the order of the buttons. The literal types also tie the chosen name to the keys of `lists`
 * and to the translation keys, so a new name has to be added in those places too.
 */
const LISTS = ["conversations", "activity", "notifications"] as const;

/** One list for conversations, activity and notifications. */
function Recent() {
  const t = useTranslate();
  const { describeLatest } = useActivityText();
  const home = useTodayHome();
  const { workSource } = home;
  const [shown, setShown] = useState<(typeof LISTS)[number]>("conversations");
  // The number comes with the tasks, not with the notification list, so it can be shown before
  // that list has been opened. Until the tasks are known it is 0, and a 0 isn't displayed.
  const unread = useTasks().data?.unreadCount ?? 0;
  // All three descriptions are made anew on each render, but just the shown one is handed to
  // EntryList, so the load functions of the other two aren't called.
  const lists = {
    conversations: {
      onChanged: workSource.onConversationsChanged,
      onShowAll: home.onShowConversations,
      // The preview is left out where it would repeat the title. The title "Fix the lo…" loses its
      // ellipsis and is then the start of the preview "Fix the login page", so only the title
      // remains. A conversation that waits for input carries a badge in place of its time.
      load: async () =>
        (await workSource.loadConversations()).map(({ id, title, preview, state, updatedAt }) => ({
          id,
          title,
          at: updatedAt,
          // Until it gets a better title, a conversation is called by the message itself.
          preview: preview?.startsWith(title.replace(/…$/, "")) ? undefined : preview,
          note: state === "waiting_input" && (
            <Badge tone="warning">{t("desktop.workbench.state.waiting_input")}</Badge>
          ),
          onOpen: () => home.onOpenConversation(id),
        })),
    },
    activity: {
      onChanged: workSource.onWorkChanged,
      onShowAll: home.onShowTasks,
      // Empty parts are dropped before joining, so an item without a project label gets no
      // dangling separator.
      load: async () =>
        (await workSource.loadActivity()).items.map((item) => ({
          id: item.id,
          title: item.title,
          preview: [describeLatest(item), item.projectLabel].filter(Boolean).join(" · "),
          at: item.latestActivity.occurredAt,
          onOpen: () => home.onOpenTask(item.id),
        })),
    },
    notifications: {
      onChanged: workSource.onWorkChanged,
      onShowAll: home.onShowNotifications,
      // The cut to five is made here for notifications alone; the other two lists show as many
      // rows as their source returns.
      load: async () =>
        (await workSource.loadNotifications()).items.slice(0, MAX_ENTRIES).map((item) => ({
          id: item.id,
          title: notificationLine(item.title, item),
          at: item.occurredAt,
          // Hands over the whole record, where conversations and activity pass just an id.
          onOpen: () => home.onOpenNotification(item),
        })),
    },
  };
  return (
    <section aria-label={t("todayHome.recent")}>
      <div className="flex min-h-8 flex-wrap items-center gap-x-2">
        {LISTS.map((name) => (
          <button
            key={name}
            type="button"
            aria-pressed={name === shown}
            className={cn(
              "rounded-sm whitespace-nowrap",
              name === shown ? "font-semibold" : "text-sm text-muted hover:text-ink",
            )}
            onClick={() => setShown(name)}
          >
            {t(`todayHome.recent.${name}`)}
            {name === "notifications" && unread > 0 && ` ${unread}`}
          </button>
        ))}
      </div>
      <EntryList key={shown} name={shown} {...lists[shown]} />
    </section>
  );
}

/** What comes next and what is new, beside the stories or below them. */
export function SideColumn() {
  // While this is undefined, Recent is shown: only a known first day hides it. FirstSteps treats
  // the unknown case the other way and holds its newcomer's steps back.
  const isFirstDay = useIsFirstDay();
  return (
    <div data-slot="today-news" className="flex min-w-0 flex-col gap-6">
      <UpNext />
      <NewestMoment />
      {!isFirstDay && <Recent />}
    </div>
  );
}
