/*
 * Shows notifications in two forms: a full page that splits into list and detail, and a compact
 * panel without a detail. Both take the filter, the loaded page and the changes from
 * useNotificationCenter and pass them on to NotificationList. On the page, the chosen id comes
 * from the route or from a clicked row; once the loaded items include that id, the item is kept in
 * the selection and stays on show even after it leaves the list. Showing an unread item there
 * marks it read, whereas the panel marks it on the click that opens it.
 */
import { notificationRoute } from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import { notificationLine } from "@corvane/client-sdk/inbox/notificationText.ts";
import type { InboxNotification, NotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import ArrowUpRight from "lucide-react/icons/arrow-up-right";
import CheckCheck from "lucide-react/icons/check-check";
import MailOpen from "lucide-react/icons/mail-open";
import Maximize2 from "lucide-react/icons/maximize-2";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { LiteralText } from "../components/text/LiteralText.tsx";
import { Markdown } from "../components/text/Markdown.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { NotificationFilters, NotificationList } from "./NotificationList.tsx";
import { useNotificationCenter, type NotificationActions } from "./useNotificationCenter.ts";

interface CenterProps {
  readonly actions: NotificationActions;
  /** Goes to what the notification is about. */
  readonly onOpen: (item: InboxNotification) => void;
}

interface DetailProps {
  readonly item: InboxNotification;
  /**
   * Disables only the archive or restore button; opening stays possible meanwhile.
   */
  readonly busy: boolean;
  /**
   * Undefined leaves the Open button out altogether.
   */
  readonly onOpen: (() => void) | undefined;
  readonly onMove: () => void;
}

/**
 * A body whose textKind is "literal" goes through LiteralText; any other kind is rendered as
 * Markdown.
 */
function NotificationDetail({ item, busy, onOpen, onMove }: DetailProps) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <PageBody narrow>
      <article data-arrival="" tabIndex={-1} className="flex flex-col gap-3 pt-2 outline-none">
        <div className="flex items-center gap-2 text-sm text-muted">
          <Badge>{t(`inbox.kind.${item.kind.toLowerCase() as Lowercase<NotificationKind>}`)}</Badge>
          {item.completed && <Badge tone="success">{t("notificationCenter.completed")}</Badge>}
          <time dateTime={item.occurredAt}>{format.dateTime(item.occurredAt)}</time>
        </div>
        <h2 className="text-lg font-semibold wrap-anywhere">{notificationLine(item.title, item)}</h2>
        {item.textKind === "literal" ? (
          <LiteralText text={item.body} />
        ) : (
          <Markdown kind="answer" text={item.body} />
        )}
        <div className="mt-2 flex gap-2">
          {onOpen && (
            <Button tone="primary" icon={ArrowUpRight} onClick={onOpen}>
              {t("common.open")}
            </Button>
          )}
          <Button
            tone="secondary"
            icon={item.archived ? ArchiveRestore : Archive}
            disabled={busy}
            onClick={onMove}
          >
            {t(item.archived ? "notificationCenter.restore" : "notificationCenter.archive")}
          </Button>
        </div>
      </article>
    </PageBody>
  );
}

export function ProductNotificationCenter({
  actions,
  selectedId,
  visit = 0,
  canOpen = (item) => notificationRoute(item) !== undefined,
  onOpen,
}: CenterProps & {
  /**
   * Going from an id to undefined clears the selection, since the routed key below changes with
   * it.
   */
  readonly selectedId: string | undefined;
  /** Grows whenever that notification is asked for again. */
  readonly visit?: number;
  /**
   * By default an item can be opened if notificationRoute yields a route for it; a false result
   * hides the Open button.
   */
  readonly canOpen?: (item: InboxNotification) => boolean;
}) {
  const t = useTranslate();
  // The item is kept, because reading it takes it off the list of unread ones.
  const [selection, setSelection] = useState<{ routedId?: string; id?: string; item?: InboxNotification }>(
    {},
  );
  // The id is sought only while no item is held for it. As soon as one is, undefined goes in,
  // which ends a search still under way.
  const center = useNotificationCenter(actions, selection.item ? undefined : selection.id);
  // Until the first load these defaults apply: no unread badge, "mark all read" disabled and no
  // hint to select something.
  const { items = [], unreadCount = 0 } = center.query.data ?? {};
  const listed = items.find(({ id }) => id === selection.id);
  // Joins id and visit so that a repeated request for the same notification counts as a new one:
  // "n7 0" becomes "n7 1". Without a selectedId it stays undefined.
  const routedId = selectedId && `${selectedId} ${visit}`;
  // State is set during rendering, so React renders again before anything stale is shown. A new
  // route comes first and drops the kept item; otherwise a fresher object from the list replaces
  // it. Both conditions are false on the next pass, which keeps this from looping.
  if (selection.routedId !== routedId) setSelection({ routedId, id: selectedId });
  else if (listed && listed !== selection.item) setSelection({ ...selection, item: listed });
  const { item } = selection;
  const { view, source } = center.filter;
  // A total of 0 proves that there is nothing to archive only in the unfiltered view. Under a
  // filter, or before the first load, the button stays enabled.
  const hasNone = view === "all" && source === "ALL" && center.query.data?.total === 0;

  // A plain string as the effect's dependency: a reloaded object with the same id doesn't send the
  // request again, even if the kept copy still says unread after leaving the list.
  const unreadId = item && !item.read && !item.archived ? item.id : undefined;
  // The center object is new on each render; an effect event reads the latest one without making
  // it a dependency.
  const markRead = useEffectEvent((id: string) => void center.change("markRead", id));
  useEffect(() => {
    if (unreadId) markRead(unreadId);
  }, [unreadId]);

  async function move({ id, archived }: InboxNotification) {
    // A falsy result leaves the item selected, so the user can try again.
    if (!(await center.change(archived ? "restore" : "archive", id))) return;
    // Another item may have been chosen during the wait, and that choice is left alone. The
    // routedId has to stay: without it, the comparison during rendering would select the routed
    // notification again.
    setSelection((latest) => (latest.id === id ? { routedId: latest.routedId } : latest));
  }

  return (
    <Page>
      <PageHeader
        title={t("nav.notifications")}
        meta={
          unreadCount > 0 && (
            <Badge tone="accent">{t("notificationCenter.unreadCount", { count: unreadCount })}</Badge>
          )
        }
        actions={
          <>
            <Button
              tone="ghost"
              icon={Archive}
              disabled={center.busy || hasNone}
              onClick={() => void center.archiveAll()}
            >
              {t("notificationCenter.archiveAll")}
            </Button>
            <Button
              tone="secondary"
              icon={CheckCheck}
              disabled={center.busy || unreadCount === 0}
              onClick={center.markAllRead}
            >
              {t("notificationCenter.markAllRead")}
            </Button>
          </>
        }
      />
      <Toolbar>
        <NotificationFilters center={center} />
      </Toolbar>
      <SplitView
        startWidth={460}
        onBack={item ? () => setSelection({ routedId }) : "nothingChosen"}
        start={
          <NotificationList
            center={center}
            activeId={selection.id}
            onOpen={({ id }) => setSelection({ ...selection, id })}
          />
        }
      >
        {item ? (
          <NotificationDetail
            item={item}
            busy={center.isChanging(item.id)}
            onOpen={canOpen(item) ? () => onOpen(item) : undefined}
            onMove={() => void move(item)}
          />
        ) : (
          items.length > 0 && (
            <EmptyState className="grow" icon={MailOpen} title={t("notificationCenter.select")} />
          )
        )}
      </SplitView>
    </Page>
  );
}

/**
 * Passes no id to the hook, so the panel's list never goes looking for a particular notification.
 */
export function ProductNotificationPanel({
  actions,
  onOpen,
  onExpand,
}: CenterProps & { readonly onExpand: () => void }) {
  const t = useTranslate();
  const center = useNotificationCenter(actions);
  return (
    <>
      <header className="flex items-center gap-1 px-4 pt-3">
        <h2 className="grow font-semibold">{t("nav.notifications")}</h2>
        <IconButton
          icon={CheckCheck}
          label={t("notificationCenter.markAllRead")}
          disabled={center.busy || !center.query.data?.unreadCount}
          onClick={center.markAllRead}
        />
        <IconButton icon={Maximize2} label={t("notificationCenter.openPage")} onClick={onExpand} />
      </header>
      <div className="flex flex-wrap items-center justify-between gap-2 border-b border-line px-4 py-2">
        <NotificationFilters center={center} />
      </div>
      <NotificationList
        center={center}
        onOpen={(item) => {
          // There is no detail view here whose effect would do this. The change isn't awaited, so
          // opening doesn't wait for it.
          if (!item.read && !item.archived) void center.change("markRead", item.id);
          onOpen(item);
        }}
      />
    </>
  );
}
