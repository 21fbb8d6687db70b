/*
 * Joins a paged history, the id of the open item and a form that is hidden rather than removed.
 * Choosing a row sets the id, which brings in the detail and hides the form; clearing the id
 * reverses that. The history's answer also tells the owner whether any reply is unread. All drafts
 * start with `draftScope` and differ by the item's id, or by `new` for the form.
 */
import { hasUnreadReply, type ProductFeedbackItem } from "@corvane/client-sdk/feedback/feedback.ts";
import MessageSquare from "lucide-react/icons/message-square";
import Plus from "lucide-react/icons/plus";
import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { Page, PageHeader } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { onWindowEvent } from "../data/signal.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FeedbackDetail } from "./FeedbackDetail.tsx";
import { FeedbackForm } from "./FeedbackForm.tsx";
import { CATEGORY_ICONS, FeedbackStatusBadge } from "./labels.tsx";
import { HISTORY_KEY } from "./requests.ts";
import type { FeedbackActions, FeedbackEnvironment } from "./types.ts";

/**
 * Used for both the request and the pagination, which have to agree. With 20 items there is no
 * pagination, with 21 there are two pages.
 */
const PAGE_SIZE = 20;

interface ProductFeedbackProps {
  /** Names the account and the workspace, to which drafts belong. */
  readonly draftScope: string;
  readonly environment: FeedbackEnvironment;
  readonly actions: FeedbackActions;
  /**
   * Not called before the history has first been loaded.
   */
  readonly onUnreadReplyChange: (unread: boolean) => void;
  readonly onClose: () => void;
}

/** The user's feedback beside the form for more, or beside the one that is open. */
export function ProductFeedback({
  draftScope,
  environment,
  actions,
  onUnreadReplyChange,
  onClose,
}: ProductFeedbackProps) {
  const t = useTranslate();
  const [page, setPage] = useState(1);
  // Undefined shows the form.
  const [openId, setOpenId] = useState<string>();
  // The key begins with the one that the form's mutation invalidates, and adds the page to tell
  // pages apart. Focus on the window invalidates it too, so that replies can turn up when the user
  // comes back.
  const history = useQuery({
    key: [...HISTORY_KEY, page],
    load: () => actions.history(page, PAGE_SIZE),
    invalidateOn: [onWindowEvent("focus")],
    keepPrevious: true,
    staleMs: 0,
  });
  // Before the first answer there are no rows and no pagination, and `anyUnread` stays undefined.
  const { items = [], total = 0, hasUnreadReply: anyUnread } = history.data ?? {};
  useEffect(() => {
    // Undefined means not known yet, which must not be reported as nothing unread. The effect also
    // runs when the callback changes, so the owner should pass a stable one.
    if (anyUnread !== undefined) onUnreadReplyChange(anyUnread);
  }, [anyUnread, onUnreadReplyChange]);
  // It stays open when the list is turned to another page.
  const [lastOpen, setLastOpen] = useState<ProductFeedbackItem>();
  const listed = items.find(({ id }) => id === openId);
  // Sets state while rendering, which React answers by rendering again at once. The comparison
  // ends that loop, and it also takes over the newer object when a reload replaces the row.
  if (listed && listed !== lastOpen) setLastOpen(listed);
  // With an item of page 1 open and the list turned to page 2, `listed` is undefined but the
  // remembered id still matches, so the detail stays. An id that no loaded row has had yet gives
  // undefined, and the form remains in view.
  const openItem = listed ?? (lastOpen?.id === openId ? lastOpen : undefined);
  const form = useRef<HTMLDivElement>(null);
  function startNew(): void {
    // Rendered at once, because an element inside a hidden container can't take the focus.
    flushSync(() => setOpenId(undefined));
    // The title is the input with a length limit; the message is a textarea and doesn't match.
    form.current?.querySelector<HTMLElement>("input[maxlength]")?.focus();
  }

  // An unread reply takes the place of the status. Comparing objects is enough for `active`, since
  // `openItem` is the row's own object whenever the item is on this page.
  const row = (item: ProductFeedbackItem) => (
    <ListRow
      key={item.id}
      leading={decorativeIcon(CATEGORY_ICONS[item.category], "text-muted")}
      title={item.title}
      description={<RelativeTime value={item.submittedAt} />}
      meta={
        hasUnreadReply(item) ? (
          <Badge dot tone="accent">
            {t("feedback.newReply")}
          </Badge>
        ) : (
          <FeedbackStatusBadge status={item.status} />
        )
      }
      active={item === openItem}
      onOpen={() => setOpenId(item.id)}
    />
  );

  const list = (
    <>
      <h2 className="px-6 pt-4 pb-2 text-xs font-medium text-muted">{t("feedback.history")}</h2>
      <div className="flex min-h-0 grow flex-col gap-px overflow-y-auto px-3.5 pb-3">
        <AsyncView query={history} empty={<EmptyState icon={MessageSquare} title={t("feedback.empty")} />}>
          {() => items.map(row)}
        </AsyncView>
      </div>
      {total > PAGE_SIZE && (
        <NumberedPagination
          className="px-3.5 pb-3"
          page={page}
          pageSize={PAGE_SIZE}
          pageSizes={[]}
          total={total}
          onChange={(next) => setPage(next.page)}
        />
      )}
    </>
  );

  // The detail is keyed by id, so another item starts with fresh state. The button for new
  // feedback appears only beside an open item, as otherwise the form is already in view.
  return (
    <Page>
      <PageHeader
        title={t("feedback.action.open")}
        description={t("feedback.description")}
        className="border-b border-line"
        onBack={onClose}
        actions={
          openItem && (
            <Button tone="primary" icon={Plus} onClick={startNew}>
              {t("feedback.new")}
            </Button>
          )
        }
      />
      <SplitView start={list} startWidth={340}>
        <div className="min-h-0 grow overflow-y-auto">
          <div className="mx-auto max-w-200 px-8 py-6">
            {openItem && (
              <FeedbackDetail
                key={openItem.id}
                item={openItem}
                actions={actions}
                draftKey={`${draftScope}:${openItem.id}`}
              />
            )}
            {/* Stays mounted, so that it isn't sent twice by somebody who looks at earlier feedback meanwhile. */}
            <div ref={form} hidden={openItem !== undefined}>
              <FeedbackForm
                draftKey={`${draftScope}:new`}
                environment={environment}
                submit={actions.submit}
                onSubmitted={(id) => {
                  // The new id opens only once a loaded row carries it, so the list goes back to
                  // the first page as well.
                  setPage(1);
                  // Whoever looks at earlier feedback meanwhile stays there.
                  setOpenId((open) => open ?? id);
                }}
              />
            </div>
          </div>
        </div>
      </SplitView>
    </Page>
  );
}
