/*
 * Draws the notification center's filters and its paged list of notifications. Everything shown
 * comes from `center`, which the caller passes to both: the controls and the pagination report to
 * `setFilter`, a row's buttons to `change`, and the new state returns through `filter` and
 * `query`. Opening a notification is left to the caller's `onOpen`. Nothing here holds data of its
 * own apart from a reference to the scrolling list.
 */
import { notificationLine } from "@corvane/client-sdk/inbox/notificationText.ts";
import {
  NOTIFICATION_PAGE_SIZES,
  notificationSources,
  type InboxNotification,
} from "@corvane/client-sdk/inbox/types.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import AtSign from "lucide-react/icons/at-sign";
import Bell from "lucide-react/icons/bell";
import Bot from "lucide-react/icons/bot";
import Check from "lucide-react/icons/check";
import MailPlus from "lucide-react/icons/mail-plus";
import MessageCircle from "lucide-react/icons/message-circle";
import Plug from "lucide-react/icons/plug";
import UserCheck from "lucide-react/icons/user-check";
import { useMemo, useRef } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Select } from "../components/forms/Select.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { NotificationCenter } from "./useNotificationCenter.ts";

/**
 * A row looks its icon up by `kind` without a fallback, so a new kind needs an entry here.
 */
const KIND_ICONS = {
  MENTION: AtSign,
  ASSIGNMENT: UserCheck,
  SUBSCRIPTION: Bell,
  INVITATION: MailPlus,
  EXECUTION: Bot,
  INTEGRATION: Plug,
  WORK_MESSAGE: MessageCircle,
};
/**
 * Applied to the raw body before `notificationLine` works on it, so of a body of 10,000 characters
 * only the first 400 are processed. The line that is shown can differ from this in length.
 */
const MAX_PREVIEW_LENGTH = 400;

interface CenterProps {
  readonly center: NotificationCenter;
}

/**
 * Each control passes only the part that it changes, the view or the source, and relies on
 * `setFilter` to keep the rest. The values are listed `as const` because the message keys are
 * built from them and have to stay literal types.
 */
export function NotificationFilters({ center: { filter, setFilter } }: CenterProps) {
  const t = useTranslate();
  return (
    <>
      <SegmentedControl
        aria-label={t("notificationCenter.view")}
        value={filter.view}
        onValueChange={(view) => setFilter({ view })}
        choices={(["all", "unread", "subscriptions", "archived"] as const).map((value) => ({
          value,
          label: t(value === "all" ? "common.all" : `notificationCenter.view.${value}`),
        }))}
      />
      <Select
        aria-label={t("notificationCenter.source")}
        className="w-32"
        value={filter.source}
        onValueChange={(source) => setFilter({ source })}
        choices={(["ALL", ...notificationSources] as const).map((value) => ({
          value,
          label: t(`notificationCenter.source.${value}`),
        }))}
      />
    </>
  );
}

interface ListProps extends CenterProps {
  /**
   * The row with this id is highlighted; without an id none is.
   */
  readonly activeId?: string | undefined;
  /**
   * Gets the whole notification. The row doesn't mark it as read by itself, so that is up to
   * whoever handles the opening.
   */
  readonly onOpen: (item: InboxNotification) => void;
}

function NotificationRow({
  item,
  center,
  activeId,
  onOpen,
}: ListProps & { readonly item: InboxNotification }) {
  const t = useTranslate();
  const { id, title, body, kind, archived, textKind } = item;
  // An archived notification never counts as unread here, even if it was not read before. It
  // therefore has no bold title, no coloured dot and no button to mark it as read.
  const unread = !item.read && !archived;
  // Title and shortened body go through the same conversion. It is repeated only when one of the
  // texts or their kind changes, not when another row becomes active or a button is disabled.
  const [heading, preview] = useMemo(
    () => [title, body.slice(0, MAX_PREVIEW_LENGTH)].map((text) => notificationLine(text, { textKind })),
    [title, body, textKind],
  );
  // The name serves twice, as the change that is asked of the center and as the end of the label's
  // message key, so the two have to stay equal. `isChanging` is asked by id and not by action, so
  // while one change runs, all buttons of that row are disabled.
  const action = (name: "markRead" | "archive" | "restore", icon: typeof Check) => (
    <IconButton
      size="compact"
      icon={icon}
      label={t(`notificationCenter.${name}`)}
      disabled={center.isChanging(id)}
      onClick={() => void center.change(name, id)}
    />
  );
  // The dot's element is there for read rows too, only without colour, so that the times line up
  // from row to row. As colour alone says nothing to a screen reader, unread rows also carry the
  // word as hidden text. An unread row offers marking as read and archiving, a read one only
  // archiving, and an archived one only restoring.
  return (
    <ListRow
      active={id === activeId}
      title={<span className={unread ? "font-semibold" : "font-normal"}>{heading}</span>}
      description={preview}
      leading={
        <span
          className={cn(
            "grid size-8 shrink-0 place-items-center rounded-full",
            unread ? "bg-accent-soft text-accent-ink" : "bg-fill text-muted",
          )}
        >
          {decorativeIcon(KIND_ICONS[kind], "size-4")}
        </span>
      }
      meta={
        <>
          <RelativeTime value={item.occurredAt} />
          <span className={cn("size-2 rounded-full", unread && "bg-accent-ink")} />
          {unread && <span className="sr-only">{t("notificationCenter.view.unread")}</span>}
        </>
      }
      actions={
        <>
          {unread && action("markRead", Check)}
          {archived ? action("restore", ArchiveRestore) : action("archive", Archive)}
        </>
      }
      onOpen={() => onOpen(item)}
    />
  );
}

export function NotificationList(props: ListProps) {
  const t = useTranslate();
  const { query, filter, setFilter } = props.center;
  // Lets the pagination return the list to its top. The list scrolls in itself, while the
  // pagination stays in place below it.
  const scroller = useRef<HTMLUListElement>(null);
  // Emptiness is judged by `total`, not by the items of the page. With 41 notifications, 20 to a
  // page, a fourth page would have no items, yet the pagination stays and leads back. Page and
  // page size are part of the filter, which is why the pagination can hand its changes straight to
  // `setFilter`.
  return (
    <AsyncView
      query={query}
      skeleton={<SkeletonRows className="h-13 px-5" />}
      isEmpty={({ total }) => total === 0}
      empty={
        <EmptyState
          className="grow"
          icon={Bell}
          title={t(filter.view === "unread" ? "notificationCenter.emptyUnread" : "notificationCenter.empty")}
          // Nothing new appears among the archived ones.
          description={filter.view !== "archived" && t("notificationCenter.emptyHint")}
        />
      }
    >
      {({ items, page, pageSize, total }) => (
        <>
          <ul ref={scroller} className="relative min-h-0 grow overflow-y-auto p-2">
            {items.map((item) => (
              <li key={item.id}>
                <NotificationRow item={item} {...props} />
              </li>
            ))}
          </ul>
          <NumberedPagination
            className="border-t border-line px-3 py-2"
            page={page}
            pageSize={pageSize}
            total={total}
            pageSizes={NOTIFICATION_PAGE_SIZES}
            onChange={setFilter}
            onScrollToTop={() => scroller.current?.scrollTo({ top: 0 })}
          />
        </>
      )}
    </AsyncView>
  );
}
