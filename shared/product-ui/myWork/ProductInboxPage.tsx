/*
 * Shows the user's work items as a list with filters, tabs and paging, and beside it the detail of
 * one item. The query and the selection belong to the parent: filter and close report changes
 * through callbacks, and the new values come back as props. A shown item that nobody has selected
 * starts as a light preview built from list data, and gives way to the full detail once the user
 * points at or focuses the pane, or the item needs a response. Row buttons, shortcuts and the
 * selection bar end in notification commands sent to onNotificationAction.
 */
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import type { WorkInboxItem, WorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import {
  WORK_INBOX_SCOPES,
  WORK_INBOX_SORTS,
  type WorkInboxQuery,
} from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import Archive from "lucide-react/icons/archive";
import ArrowLeft from "lucide-react/icons/arrow-left";
import BellDot from "lucide-react/icons/bell-dot";
import CheckCheck from "lucide-react/icons/check-check";
import ListFilter from "lucide-react/icons/list-filter";
import MailOpen from "lucide-react/icons/mail-open";
import SearchX from "lucide-react/icons/search-x";
import X from "lucide-react/icons/x";
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Page, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { firstListHeight, ItemsWhenNear } from "../components/lists/WhenNear.tsx";
import { useShownRecord } from "../components/lists/useShownRecord.ts";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import type { AsyncState } from "../data/useQuery.ts";
import { useStableCallbacks } from "../data/useStableCallback.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ProductWorkItemDetailDrawer } from "../workItems/detail/DetailStates.tsx";
import { workStatusChoices } from "../workItems/fields/pickers.tsx";
import { KeyHints } from "../components/lists/KeyHints.tsx";
import { openField } from "../workItems/detail/openField.ts";
import { SortMenu } from "../workItems/lists/SortMenu.tsx";
import { NewTaskButton } from "../workItems/lists/WorkBrowser.tsx";
import { workItemDetailPath } from "../workItems/lists/context.ts";
import { useListDetail } from "../workItems/lists/useListDetail.ts";
import { WorkListArea } from "../workItems/lists/WorkListArea.tsx";
import type { InboxActions, WorkItemCommand } from "./actions.ts";
import { AgentRequests, requestsIn } from "./AgentRequests.tsx";
import { InboxPreview } from "./InboxPreview.tsx";
import { INBOX_ROW_HEIGHT, InboxRow } from "./InboxRow.tsx";

/**
 * The look hangs on aria-pressed, so a button that sets the attribute for assistive technology
 * gets its colours from the same value.
 */
const pressedClass = "aria-pressed:bg-accent-soft aria-pressed:text-accent-ink";

interface ProductInboxPageProps extends InboxActions {
  /**
   * Its data can be absent while loading or after a failure, and the component then works with
   * empty lists.
   */
  readonly page: AsyncState<WorkInboxPage>;
  readonly query: WorkInboxQuery;
  /**
   * Receives a complete query, not a change to one; filter does the merging.
   */
  readonly onQueryChange: (query: WorkInboxQuery) => void;
  /** What the user has opened; without it an item is only previewed. */
  readonly selectedWorkItemId: string | undefined;
  /**
   * Independent of the selection: the drawer lies over the page and can show an item while another
   * one is in the pane. It closes through onOpenDrawer(undefined).
   */
  readonly drawerWorkItemId: string | undefined;
  /** Where there is no room for both, the detail is shown in place of the list. */
  readonly mobileDetailOpen: boolean;
  /**
   * Called with undefined to close the detail.
   */
  readonly onSelect: (item: WorkInboxItem | undefined) => void;
  readonly onOpenRequest: (request: InboxNotification) => void;
  readonly onNavigate: (href: string) => void;
  readonly onCreate: (() => void) | undefined;
  /** With what is shown until it is there. */
  readonly renderDetail: (workItemId: string, preview: ReactNode) => ReactNode;
  /**
   * Fills the drawer. Unlike renderDetail it gets no preview to show in the meantime.
   */
  readonly renderQuickDetail: (workItemId: string) => ReactNode;
}

/**
 * Stands in for the general empty state when a search, a status filter or a later page has left
 * nothing to list, and so offers no button for a new task.
 */
export function MyWorkFilteredEmpty() {
  const t = useTranslate();
  return (
    <EmptyState
      icon={SearchX}
      title={t("myWork.empty.filteredTitle")}
      description={t("myWork.empty.filteredDescription")}
    />
  );
}

/**
 * Holds no state of its own. A control reports just the field it changed, such as { q } or { sort
 * }, and the parent's filter merges that into the query, so the other filters survive.
 */
function InboxFilters({
  query,
  onFilter,
}: {
  readonly query: WorkInboxQuery;
  readonly onFilter: (change: Partial<WorkInboxQuery>) => void;
}) {
  const t = useTranslate();
  return (
    <Toolbar className="flex-nowrap gap-1 px-3 pt-3 pb-2">
      <SearchField
        className="mr-1 w-auto min-w-0 grow"
        placeholder={t("workItems.filters.search")}
        value={query.q}
        onValueChange={(q) => onFilter({ q })}
      />
      <Combobox<string>
        multiple
        aria-label={t("workItems.field.status")}
        choices={workStatusChoices(t)}
        value={query.statuses}
        onValueChange={(statuses) => onFilter({ statuses })}
        trigger={
          <IconButton
            icon={ListFilter}
            label={t("workItems.field.status")}
            aria-pressed={query.statuses.length > 0}
            className={pressedClass}
          />
        }
      />
      <SortMenu
        value={query.sort}
        choices={WORK_INBOX_SORTS.map((value) => ({ value, label: t(`myWork.sort.${value}`) }))}
        onValueChange={(sort) => onFilter({ sort })}
      />
    </Toolbar>
  );
}

/** The work items that concern the user, beside the one being read. */
export function ProductInboxPage(props: ProductInboxPageProps) {
  const { page, query, selectedWorkItemId, drawerWorkItemId, onNotificationAction } = props;
  const t = useTranslate();
  // The lists and the total fall back to empty values, but counts stays undefined until there is
  // data. That lets the badges below tell "not known yet" from zero.
  const { items = [], counts, total = 0, waiting = [] } = page.data ?? {};
  // Searches the loaded page alone, so an id from a link may well give undefined even though the
  // item exists.
  const find = (id: string | undefined) => items.find((item) => item.id === id);
  // The item in the pane can differ from the selected one: the hook gets the selected id together
  // with the ids on this page, and the rest of the component goes by the id it returns.
  const shown = useShownRecord({ chosenId: selectedWorkItemId, ids: items.map(({ id }) => id) });
  const shownId = shown.id;
  // In a narrow container the list and the pane take turns. Working in the pane counts like an
  // explicit opening, so the pane does not vanish from under the user.
  const mobileDetailOpen = props.mobileDetailOpen || shown.isWorkedIn;
  function close(): void {
    shown.release();
    props.onSelect(undefined);
  }
  function filter(change: Partial<WorkInboxQuery>): void {
    shown.release();
    // The order of the spreads matters. A new search on page 3 goes back to page 1, since its
    // results may not reach that far, while the pagination, which also calls filter, passes its
    // own page last and so overrides the 1.
    props.onQueryChange({ ...query, page: 1, ...change });
  }

  // An item's page takes many requests, so it waits until somebody has turned to it, or is asked something there.
  const [visitedId, setVisitedId] = useState<string>();
  // Undefined when the shown item is the one the user opened, and also when it is not on the
  // loaded page. In both cases the full detail is rendered without a preview.
  const suggested = shownId === selectedWorkItemId ? undefined : find(shownId);
  // State is set during rendering, which React answers by rendering again at once. The comparison
  // with visitedId is what ends this: the second pass finds the ids equal and sets nothing.
  if (suggested?.needsResponse && suggested.id !== visitedId) setVisitedId(suggested.id);
  // With nothing selected and "w1" shown, previewed is w1 and the pane holds the preview alone.
  // When the pointer enters the pane, visitedId becomes "w1", previewed becomes undefined, and
  // renderDetail takes over with the same preview as its placeholder.
  const previewed = shownId === visitedId ? undefined : suggested;
  // While there is just a preview the hook gets no id, because there is no full detail yet for it
  // to work with.
  const detail = useListDetail(previewed ? undefined : shownId, close);

  // What is clicked in a preview opens once the item's page is there.
  const clicked = useRef<{ readonly id: string; readonly field: string }>(undefined);
  // Runs when the preview is replaced. It looks for the page of the very item that was clicked, so
  // a click made on one item cannot open a field on the next. If that page is not in the pane, the
  // click stays remembered.
  function openClicked(): void {
    const { id, field } = clicked.current ?? {};
    const pane = detail.props.ref.current;
    const itemPage = pane?.querySelector(`[data-notification-work-item="${id}"]`);
    if (!itemPage || field === undefined) return;
    // Cleared before the checks below, so a click is used up even if they decide against opening
    // the field.
    clicked.current = undefined;
    // Focus on the body, on the pane or on the item's page itself contains the page and counts as
    // still here. Focus in the list or in a field inside the page means the user has moved on, and
    // opening another field would pull them away.
    const isElsewhere = !document.activeElement?.contains(itemPage);
    // A drag that selected text also ends in a click, and opening a field would lose the
    // selection.
    const hasSelectedText = getSelection()?.isCollapsed === false;
    if (!isElsewhere && !hasSelectedText) openField(itemPage, field);
  }
  // Serves two places: alone as the preview, and as what renderDetail shows while it loads. Busy
  // marks the second case, where previewed is already undefined.
  const preview = suggested && (
    <InboxPreview
      item={suggested}
      busy={!previewed}
      onOpenPage={() => props.onOpenNewTab(workItemDetailPath(suggested.id))}
      onFieldClick={(field) => (clicked.current = { id: suggested.id, field })}
      onReplaced={openClicked}
    />
  );

  // May hold ids that are no longer on the page, after paging or archiving for example. Use
  // checked, which drops them, to decide what is selected.
  const [checkedIds, setCheckedIds] = useState<readonly string[]>([]);
  // Items without notifications are left out as well, because there is nothing on them to mark or
  // archive. The bar, its count and act therefore agree with each other.
  const checked = items.filter(
    ({ id, notificationIds }) => checkedIds.includes(id) && notificationIds.length > 0,
  );
  // The updater form reads the latest ids from React, so the callback needs no dependencies and
  // keeps its identity across renders.
  const toggle = useCallback(
    (id: string) =>
      setCheckedIds((ids) => (ids.includes(id) ? ids.filter((each) => each !== id) : [...ids, id])),
    [],
  );
  // Checked items win over the current one. With two checked items that have the notifications [a,
  // b] and [c], pressing E on a third archives a, b and c and leaves the third alone. Without
  // checked items currentId decides, and the selection bar passes none since it is there only
  // while something is checked.
  function act(intent: "mark-read" | "archive", currentId?: string): void {
    const notificationIds = (checked.length > 0 ? checked : [find(currentId)]).flatMap(
      (item) => item?.notificationIds ?? [],
    );
    // Happens when the current item is not on the page or has no notifications. No empty command
    // is sent.
    if (notificationIds.length === 0) return;
    // Archiving checked items goes out under its own intent, while marking them as read uses the
    // same one as for a single item.
    onNotificationAction({
      intent: intent === "archive" && checked.length > 0 ? "archive-selected" : intent,
      notificationIds,
    });
    setCheckedIds([]);
  }

  const { onOpenDrawer, onOpenNewTab, onWorkItemAction } = props;
  const stable = useStableCallbacks({
    onNotificationAction,
    onOpenDrawer,
    onOpenNewTab,
    // Always a function, even if the user may not act on work items, so it cannot tell the rows
    // about that permission. The memo below does, by putting undefined back.
    onWorkItemAction: (item: WorkInboxItem, command: WorkItemCommand) => onWorkItemAction?.(item, command),
  });
  const mayWrite = onWorkItemAction !== undefined;
  const rowActions = useMemo<InboxActions>(
    () => ({ ...stable, onWorkItemAction: mayWrite ? stable.onWorkItemAction : undefined }),
    [stable, mayWrite],
  );

  // Opening an item reads its notifications, whether by a click or by a link. A preview does not.
  const opened = find(selectedWorkItemId);
  // The item last handled by markOpenedRead. It becomes undefined when no item is open, so opening
  // the same item again later counts as a new opening.
  const readId = useRef<string>(undefined);
  // An effect event sees the latest item and callback without making them dependencies. Otherwise
  // new list data would run the effect again while the same item stays open.
  const markOpenedRead = useEffectEvent((id: string | undefined) => {
    // Coming back to the page is no second opening.
    if (id === readId.current) return;
    readId.current = id;
    // Silent because the user opened an item and did not ask for this command.
    if (opened?.unread)
      onNotificationAction({ intent: "mark-read", notificationIds: opened.notificationIds, silent: true });
  });
  // The dependency is the id of the item found, not the selected id. An item opened by a link is
  // not found until the page has loaded, and the effect runs again at that moment.
  useEffect(() => markOpenedRead(opened?.id), [opened?.id]);

  // A later page counts as filtered, so the agents' requests stand above the first page alone and
  // an empty later page does not claim that there is no work. The scope and needsResponse do not
  // count, and requests stay visible under both.
  const isFiltered = query.q !== "" || query.statuses.length > 0 || query.page > 1;
  const requests = isFiltered ? [] : requestsIn(waiting, query.scope);
  // A new task is offered only if counts.all is known to be zero; an empty tab beside full ones
  // gets the text without the button.
  const empty = isFiltered ? (
    <MyWorkFilteredEmpty />
  ) : (
    <EmptyState
      title={t("myWork.empty.title")}
      description={t("myWork.empty.description")}
      action={counts?.all === 0 && <NewTaskButton onCreate={props.onCreate} />}
    />
  );
  // If the id is not on the page, this passes undefined, the same as closing.
  const select = (id: string) => props.onSelect(find(id));

  // Tab badges add the waiting requests to the items: 3 items and 1 request give 4, and a sum of 0
  // becomes undefined. The scroll area is keyed by page, so a new page mounts a new element that
  // starts at the top. The list's empty state is held back while requests are shown above it.
  return (
    <Page>
      <PageHeader
        title={t("nav.myWork")}
        className="pb-1"
        actions={
          <>
            <Button
              tone="ghost"
              icon={BellDot}
              count={counts && counts.pending + waiting.length}
              aria-pressed={query.needsResponse}
              className={cn("font-normal", pressedClass)}
              onClick={() => filter({ needsResponse: !query.needsResponse })}
            >
              {t("myWork.needsResponse")}
            </Button>
            <ActionMenu size="default">
              <DropdownMenuItem
                icon={CheckCheck}
                onSelect={() => onNotificationAction({ intent: "mark-all-read" })}
              >
                {t("myWork.actions.markAllRead")}
              </DropdownMenuItem>
              <DropdownMenuItem
                icon={Archive}
                onSelect={() => onNotificationAction({ intent: "archive-read" })}
              >
                {t("myWork.actions.archiveRead")}
              </DropdownMenuItem>
              <DropdownMenuItem
                icon={Archive}
                onSelect={() => onNotificationAction({ intent: "archive-completed" })}
              >
                {t("myWork.actions.archiveCompleted")}
              </DropdownMenuItem>
            </ActionMenu>
            <NewTaskButton onCreate={props.onCreate} />
          </>
        }
      />
      <Tabs
        aria-label={t("workItems.filters.scope")}
        value={query.scope}
        tabs={WORK_INBOX_SCOPES.map((value) => ({
          value,
          label: t(`myWork.scope.${value}`),
          count: counts && (counts[value] + requestsIn(waiting, value).length || undefined),
        }))}
        onValueChange={(scope) => filter({ scope })}
      >
        <div className="@container/inbox -mt-2 flex min-h-0 grow">
          <WorkListArea
            className={cn(
              shownId &&
                "border-line @2xl/inbox:w-[38%] @2xl/inbox:max-w-110 @2xl/inbox:flex-none @2xl/inbox:border-r",
              shownId && mobileDetailOpen && "@max-2xl/inbox:hidden",
            )}
            activeId={shownId}
            ignoresActive={shown.tookOver}
            onQuickDetail={(id, isByKey) => {
              // Selecting comes for both mouse and keyboard; entering the detail follows for the
              // keyboard alone.
              select(id);
              if (isByKey) detail.enter(id);
            }}
            onMove={select}
            onEscape={checked.length > 0 ? () => setCheckedIds([]) : undefined}
            shortcuts={{ x: toggle, e: (id) => act("archive", id), u: (id) => act("mark-read", id) }}
            onNavigate={props.onNavigate}
            onOpenNewTab={props.onOpenNewTab}
          >
            <InboxFilters query={query} onFilter={filter} />
            <div
              key={query.page}
              data-tab-scroll-root="my-work"
              className="flex min-h-0 grow flex-col overflow-y-auto px-2 pb-2"
            >
              <AgentRequests requests={requests} onOpen={props.onOpenRequest} />
              <AsyncView
                query={page}
                errors={{ fallback: "myWork.loadFailed" }}
                skeleton={<SkeletonRows className="h-20 px-3" />}
                empty={requests.length === 0 && empty}
              >
                {() => (
                  <ul aria-label={t("nav.myWork")}>
                    <ItemsWhenNear
                      as="li"
                      items={items}
                      itemKey={({ id }) => id}
                      heightOf={() => INBOX_ROW_HEIGHT}
                      firstHeight={firstListHeight()}
                    >
                      {(item) => (
                        <li>
                          <InboxRow
                            item={item}
                            actions={rowActions}
                            checked={checked.includes(item)}
                            onToggle={toggle}
                          />
                        </li>
                      )}
                    </ItemsWhenNear>
                  </ul>
                )}
              </AsyncView>
            </div>
            {checked.length > 0 && (
              <div className="flex shrink-0 items-center gap-1 border-t border-line bg-canvas py-1.5 pr-2 pl-6 text-sm">
                <span className="grow">{t("common.selectedCount", { count: checked.length })}</span>
                <IconButton
                  icon={MailOpen}
                  label={t("myWork.actions.markRead")}
                  onClick={() => act("mark-read")}
                />
                <IconButton
                  icon={Archive}
                  label={t("myWork.actions.archive")}
                  onClick={() => act("archive")}
                />
                <IconButton icon={X} label={t("common.cancel")} onClick={() => setCheckedIds([])} />
              </div>
            )}
            {total > query.pageSize || query.page > 1 ? (
              <NumberedPagination
                className="gap-0.5 border-t border-line py-1.5 pr-2 pl-4"
                page={query.page}
                pageSize={query.pageSize}
                pageSizes={[]}
                total={total}
                onChange={filter}
              />
            ) : (
              total > 0 && (
                <KeyHints
                  hints={[
                    ["J K", t("workItems.list.hint.move")],
                    ["X", t("quickActions.searchHint.select")],
                    ["U", t("myWork.actions.markRead")],
                    ["E", t("myWork.actions.archive")],
                  ]}
                />
              )
            )}
          </WorkListArea>
          {shownId && (
            <section
              {...detail.props}
              {...shown.workProps}
              aria-label={t("workItems.list.detail")}
              data-notification-preview={selectedWorkItemId === undefined}
              className={cn(
                "flex min-w-0 flex-1 flex-col outline-none",
                !mobileDetailOpen && "@max-2xl/inbox:hidden",
              )}
              onPointerEnter={() => setVisitedId(shownId)}
              onFocus={() => {
                setVisitedId(shownId);
                // This handler replaces the onFocus spread in from workProps above, so it has to
                // call that one itself or the hook would miss the focus.
                shown.workProps.onFocus();
              }}
            >
              <Button
                tone="ghost"
                size="compact"
                icon={ArrowLeft}
                className="mx-3 mt-2 self-start @2xl/inbox:hidden"
                onClick={close}
              >
                {t("common.back")}
              </Button>
              <div className="min-h-0 grow">{previewed ? preview : props.renderDetail(shownId, preview)}</div>
            </section>
          )}
        </div>
      </Tabs>
      {drawerWorkItemId && (
        <ProductWorkItemDetailDrawer onClose={() => props.onOpenDrawer(undefined)}>
          {props.renderQuickDetail(drawerWorkItemId)}
        </ProductWorkItemDetailDrawer>
      )}
    </Page>
  );
}
