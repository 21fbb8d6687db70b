/*
 * Lays out the page for to-dos from other systems: tabs per system, a filtered list and, beside
 * it, the opened to-do. The page holds little state of its own. What is shown comes in through
 * props, and filters, paging, opening and refreshing go back out through callbacks. The selected
 * id controls whether the detail pane is open, while the to-do itself may arrive later. A
 * remembered list position lets the drawer offer a next to-do even after the decided one has left
 * the list.
 */
import {
  isUsableAuthorization,
  todoStatuses,
  type AuthorizedExternalTodoPage,
  type ExternalTodo,
  type ExternalTodoStatus,
} from "@corvane/client-sdk/externalTodos/records.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ListTodo from "lucide-react/icons/list-todo";
import RefreshCw from "lucide-react/icons/refresh-cw";
import SearchX from "lucide-react/icons/search-x";
import Sparkles from "lucide-react/icons/sparkles";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { cn } from "../components/cn.ts";
import { Alert } from "../components/feedback/Alert.tsx";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Select } from "../components/forms/Select.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { Page, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { NumberedPagination, type Paging } from "../components/lists/NumberedPagination.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { KeyHints } from "../components/lists/KeyHints.tsx";
import { useListDetail } from "../workItems/lists/useListDetail.ts";
import { WorkListArea } from "../workItems/lists/WorkListArea.tsx";
import { ApprovalDrawer } from "./drawer/ApprovalDrawer.tsx";
import { LoginNotices, type ScreenPoint } from "./LoginNotices.tsx";
import { SignOutMenu } from "./SignOutMenu.tsx";
import type { ExternalTodoSource } from "./source.ts";
import { TodoList } from "./TodoList.tsx";

export interface ProductExternalTodosPageProps {
  readonly page: AuthorizedExternalTodoPage;
  readonly busy: boolean;
  /** Nothing has been loaded yet. */
  readonly isFirstLoad: boolean;
  /** The last load failed: what is shown may be old, or missing. */
  readonly hasFailed: boolean;
  readonly status: ExternalTodoStatus;
  readonly query: string;
  /**
   * Undefined stands for no chosen system; the page then shows no tabs.
   */
  readonly applicationId: string | undefined;
  /** The route names a to-do, which may still be loading. */
  readonly selectedId: string | undefined;
  /**
   * Can be undefined while selectedId is set; the detail pane then shows loading or an error.
   */
  readonly selected: ExternalTodo | undefined;
  readonly source: ExternalTodoSource;
  /** There is no model that could suggest anything. */
  readonly needsModel: boolean;
  /**
   * If undefined, the hint about the missing model appears without its button.
   */
  readonly onConfigureModels: (() => void) | undefined;
  /**
   * If undefined, the empty state for no systems offers no action.
   */
  readonly onConnectSystem: (() => void) | undefined;
  readonly onApplicationChange: (applicationId: string) => void;
  readonly onStatusChange: (status: ExternalTodoStatus) => void;
  readonly onQueryChange: (query: string) => void;
  readonly onPageChange: (paging: Paging) => void;
  readonly onRefresh: () => void;
  readonly onDecided: () => void;
  /** Undefined goes back to the list. */
  readonly onOpen: (todoId: string | undefined) => void;
  readonly onNavigate: (href: string) => void;
  readonly onOpenNewTab: (href: string) => void;
  readonly onRequestSuggestion: (todoId: string) => void;
  readonly onAuthorize: (applicationId: string, origin: ScreenPoint) => Promise<unknown>;
  /** Ends a login. */
  readonly onRevoke: (applicationId: string) => Promise<unknown>;
}

/** The to-do after the selected one, also once that has left the list. */
function useNextTodo(items: readonly ExternalTodo[], selectedId: string | undefined) {
  // -1 if nothing is selected or the selected to-do is not on this page of the list.
  const at = items.findIndex(({ id }) => id === selectedId);
  // The last position at which the selected to-do was seen, needed once the to-do itself is gone
  // from items.
  const [place, setPlace] = useState({ id: selectedId, at });
  // State is set during rendering, so React renders again at once with the new place. The
  // comparison is what ends this; without it the component would render forever. Place is left
  // alone when the to-do is missing, which is what preserves its old position.
  if (at >= 0 && (place.at !== at || place.id !== selectedId)) setPlace({ id: selectedId, at });
  // The last to-do has no successor and offers the one before it. A sole to-do offers none, as
  // items[-1] is undefined.
  if (at >= 0) return items[at + 1] ?? items[at - 1];
  // With a, b, c and b selected, place.at is 1. After b has left, items[1] is c, the one that
  // moved up. If c was selected and left, items[2] is undefined and the last item, b, is offered.
  // When place belongs to another id, the first item is used.
  return place.id === selectedId ? (items[place.at] ?? items.at(-1)) : items[0];
}

/** The to-dos of other systems, beside the one that is being decided on. */
export function ProductExternalTodosPage(props: ProductExternalTodosPageProps) {
  const { page, busy, status, query, applicationId, selectedId, selected, source, onOpen } = props;
  const t = useTranslate();
  const { items, applicationCounts, authorizations } = page;
  const next = useNextTodo(items, selectedId);
  // Found only for the chosen system, and only if there is a login to end. An expired one still
  // qualifies, so the sign-out menu stays available for it.
  const login = authorizations.find(
    (each) => each.applicationId === applicationId && each.status !== "AUTH_REQUIRED",
  );
  const systems = applicationId === undefined ? [] : applicationCounts;
  // Depends on the id, not on the loaded to-do, so the pane opens while its content is still on
  // the way.
  const isOpen = selectedId !== undefined;
  const opened = useListDetail(selectedId, () => onOpen(undefined));
  // Pending is the normal view, so any other status counts as a filter, just like a search text.
  const isFiltered = query !== "" || status !== "PENDING";
  // A system without an entry in authorizations counts as connected. The result picks the tab's
  // icon and suppresses the empty message.
  const isDisconnected = (id: string) =>
    authorizations.some(
      (each) => each.applicationId === id && (each.isUnreachable || !isUsableAuthorization(each)),
    );

  // Chooses what replaces an empty list, and the order matters: a failed load explains the
  // emptiness better than any later case, and missing systems better than a filter. Only when none
  // of the cases applies does the list really count as empty.
  const empty = () => {
    if (props.hasFailed)
      return <ErrorState message={t("externalTodos.loadFailed")} onRetry={props.onRefresh} />;
    if (applicationCounts.length === 0)
      return (
        <EmptyState
          icon={ListTodo}
          title={t("externalTodos.noSystems")}
          description={t("externalTodos.noSystemsDescription")}
          action={
            props.onConnectSystem && (
              <Button tone="primary" onClick={props.onConnectSystem}>
                {t("externalTodos.connectSystem")}
              </Button>
            )
          }
        />
      );
    // Comes before the login check, so a search without matches gets its message even for a
    // disconnected system.
    if (isFiltered) return <EmptyState icon={SearchX} title={t("externalTodos.noMatches")} />;
    // Whoever isn't signed in learns nothing from an empty list.
    if (applicationId !== undefined && isDisconnected(applicationId)) return undefined;
    return <EmptyState icon={ListTodo} title={t("externalTodos.empty")} />;
  };

  const list = (
    <WorkListArea
      className={cn(
        isOpen && "@max-2xl/todos:hidden @2xl/todos:w-[38%] @2xl/todos:max-w-110 @2xl/todos:flex-none",
        isOpen && "border-line @2xl/todos:border-r",
      )}
      activeId={selectedId}
      onQuickDetail={(id, isByKey) => {
        onOpen(id);
        // Opening by key also enters the detail pane; opening in another way leaves it at onOpen.
        if (isByKey) opened.enter(id);
      }}
      onMove={isOpen ? onOpen : undefined}
      onEscape={isOpen ? () => onOpen(undefined) : undefined}
      onNavigate={props.onNavigate}
      onOpenNewTab={props.onOpenNewTab}
    >
      <Toolbar className="flex-nowrap px-3 pt-3 pb-2">
        <SearchField
          className="w-auto min-w-0 grow"
          placeholder={t("externalTodos.search")}
          debounceMs={0}
          value={query}
          onValueChange={props.onQueryChange}
        />
        <Select
          aria-label={t("common.status")}
          value={status}
          onValueChange={props.onStatusChange}
          choices={[...todoStatuses.slice(1), todoStatuses[0]].map((value) => ({
            value,
            label: t(`externalTodos.status.${value}`),
          }))}
        />
      </Toolbar>
      <div
        data-tab-scroll-root="external-todos"
        className="flex min-h-0 grow flex-col overflow-y-auto px-2 pb-2"
      >
        <LoginNotices authorizations={authorizations} onAuthorize={props.onAuthorize} className="mb-1.5" />
        {props.needsModel && items.length > 0 && (
          <p className="flex gap-2 px-3 py-1.5 text-sm text-muted">
            {decorativeIcon(Sparkles, "mt-0.75 size-3.5")}
            <span className="flex min-w-0 grow flex-wrap justify-between gap-x-3">
              {t("externalTodos.needsModel")}
              {props.onConfigureModels && (
                <TextButton className="font-normal" onClick={props.onConfigureModels}>
                  {t("externalTodos.connectModel")}
                </TextButton>
              )}
            </span>
          </p>
        )}
        {props.hasFailed && items.length > 0 && (
          <Alert
            tone="warning"
            className="mb-1.5"
            action={
              <Button size="compact" busy={busy} onClick={props.onRefresh}>
                {t("common.retry")}
              </Button>
            }
          >
            {t("externalTodos.loadFailed")}
          </Alert>
        )}
        {props.isFirstLoad ? (
          <LoadingState>
            <SkeletonRows className="h-15 px-3 *:first:hidden" />
          </LoadingState>
        ) : items.length === 0 ? (
          empty()
        ) : (
          <TodoList aria-label={t("nav.externalTodos")} todos={items} />
        )}
      </div>
      {page.total > page.pageSize ? (
        <NumberedPagination
          className="border-t border-line py-1.5 pr-2 pl-4"
          page={page.page}
          pageSize={page.pageSize}
          pageSizes={[]}
          total={page.total}
          onChange={props.onPageChange}
        />
      ) : (
        items.length > 0 && (
          <KeyHints
            hints={[
              ["J K", t("workItems.list.hint.move")],
              ["Enter", t("externalTodos.hint.open")],
              ["Esc", t("common.close")],
            ]}
          />
        )
      )}
    </WorkListArea>
  );

  // The drawer is keyed by to-do, so nothing typed or chosen for one carries over to the next.
  // Without a loaded to-do the error appears only if the load failed and none is running;
  // otherwise the pane shows loading. Requesting a suggestion is not offered when there is no
  // model, and the next button gets no handler when no other to-do is left. The back button exists
  // for narrow containers, where the list is hidden.
  const detail = isOpen && (
    <section
      {...opened.props}
      aria-label={t("externalTodos.details")}
      className="flex min-w-0 flex-1 flex-col overflow-y-auto outline-none"
    >
      <Button
        tone="ghost"
        size="compact"
        icon={ArrowLeft}
        className="mx-3 mt-2 self-start @2xl/todos:hidden"
        onClick={() => onOpen(undefined)}
      >
        {t("common.back")}
      </Button>
      {selected ? (
        <div className="min-h-0 grow">
          <ApprovalDrawer
            key={selected.id}
            todo={selected}
            source={source}
            onRequestSuggestion={props.needsModel ? undefined : () => props.onRequestSuggestion(selected.id)}
            onClose={() => onOpen(undefined)}
            onNext={next && next.id !== selected.id ? () => onOpen(next.id) : undefined}
            onDecided={props.onDecided}
          />
        </div>
      ) : busy || !props.hasFailed ? (
        <div className="px-5 py-4">
          <LoadingState />
        </div>
      ) : (
        <ErrorState message={t("externalTodos.todoFailed")} onRetry={props.onRefresh} />
      )}
    </section>
  );

  // A disconnected system's tab carries a warning icon in place of its count. The tabs need a
  // string, so no chosen system becomes an empty value. The sign-out menu is keyed by application,
  // which resets its state when the user changes systems.
  return (
    <Page>
      <PageHeader
        title={t("nav.externalTodos")}
        className="pb-1"
        actions={
          <>
            <IconButton
              icon={RefreshCw}
              label={t("externalTodos.refresh")}
              busy={busy}
              onClick={props.onRefresh}
            />
            {login && <SignOutMenu key={applicationId} authorization={login} onRevoke={props.onRevoke} />}
          </>
        }
      />
      <div className="@container/todos flex min-h-0 grow flex-col">
        <Tabs
          aria-label={t("externalTodos.systems")}
          value={applicationId ?? ""}
          onValueChange={props.onApplicationChange}
          tabs={systems.map((each) => ({
            value: each.applicationId,
            label: each.systemName,
            ...(isDisconnected(each.applicationId) ? { icon: TriangleAlert } : { count: each.pendingCount }),
          }))}
        >
          <div className={cn("-mt-2 flex min-h-0 grow", systems.length === 0 && "border-t border-line")}>
            {list}
            {detail}
          </div>
        </Tabs>
      </div>
    </Page>
  );
}
