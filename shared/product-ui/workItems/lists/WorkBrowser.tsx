/*
 * Runs a work item page: filters, list view, selection with bulk changes, and the open item beside
 * the list. `state` belongs to the caller and changes only through `onStateChange`. From it comes
 * the query, whose summary gives the status counts and the total, and the total decides between an
 * empty state and the view. The selection comes from `useBatch` and reaches the rows through a
 * context; while it has ids and `bulk` is given, the bulk toolbar replaces the filters.
 */
import {
  isWorkFiltered,
  NO_WORK_FILTER,
  type WorkListState,
} from "@corvane/client-sdk/workItems/monitorRoute.ts";
import type { WorkItemStatus } from "@corvane/client-sdk/workItems/vocabulary.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ListTodo from "lucide-react/icons/list-todo";
import Plus from "lucide-react/icons/plus";
import SearchX from "lucide-react/icons/search-x";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { ErrorState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Page } from "../../components/layout/Page.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useBatch } from "../../data/useBatch.ts";
import { useMutation, type Mutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { BulkActions, toggleKey, WorkSelectionContext, type WorkBulkPort } from "./BulkActions.tsx";
import { ChangeWorkItemContext, type WorkItemChange } from "./context.ts";
import { KeyHints } from "../../components/lists/KeyHints.tsx";
import { useListDetail } from "./useListDetail.ts";
import { WORK_LIST_ERRORS, WORK_VIEW_COMPONENTS } from "./views.tsx";
import { WorkListArea, type WorkLinkActions } from "./WorkListArea.tsx";
import {
  listAllIds,
  sumCounts,
  useWorkSummary,
  WORK_LISTS,
  workQueryOf,
  type WorkSource,
} from "./workSource.ts";
import { WorkToolbar, type WorkFilterChoices } from "./WorkToolbar.tsx";

export interface WorkBrowserPorts extends WorkLinkActions {
  readonly filters: WorkFilterChoices;
  readonly source: WorkSource;
  readonly state: WorkListState;
  readonly onStateChange: (change: Partial<WorkListState>) => void;
  readonly change: Mutation<WorkItemChange>;
  /** Absent for whoever may change nothing. */
  readonly bulk: WorkBulkPort | undefined;
  readonly onCreate: ((status?: WorkItemStatus) => void) | undefined;
  readonly renderQuickDetail: (workItemId: string) => ReactNode;
}

interface WorkBrowserProps extends WorkBrowserPorts {
  /** Given the number of matches. */
  readonly header: (total: number | undefined) => ReactNode;
  readonly emptyTitle: string;
  /** Beside the list while no item is open. */
  readonly aside?: ReactNode;
}

/**
 * Renders nothing without `onCreate`. The click handler calls it with no argument, so the click
 * event is not taken for a status.
 */
export function NewTaskButton({ onCreate }: { readonly onCreate: (() => void) | undefined }) {
  const t = useTranslate();
  return (
    onCreate && (
      <Button tone="primary" icon={Plus} onClick={() => onCreate()}>
        {t("quickActions.newTask")}
      </Button>
    )
  );
}

/** A page of work items in one of four views, with its filters and the open item beside it. */
export function WorkBrowser(props: WorkBrowserProps) {
  const { source, state, onStateChange, change, onCreate, filters } = props;
  const t = useTranslate();
  const query = workQueryOf(state);
  const summary = useWorkSummary(source, query);
  const counts = summary.data?.statusCounts;
  // Undefined until the counts arrive, which is not the same as 0: only 0 leads to an empty state.
  const total = counts && sumCounts(counts, state.statuses);
  // Called without an id, it sends `workItem: undefined`, which closes the detail.
  const open = (workItem?: string) => onStateChange({ workItem });
  const detail = useListDetail(state.workItem, open);
  // The batch and the selection come from one hook. Rows get the selection only when `bulk` is
  // set; otherwise `SelectionBox` draws nothing.
  const { selection, ...batch } = useBatch<{ readonly id: string }>({
    invalidates: [[WORK_LISTS]],
    errors: props.bulk?.errors,
  });
  const selected = [...selection.keys];
  // On success the returned ids replace the selection, and they can include rows that have not
  // loaded.
  const selectAll = useMutation(() => listAllIds(source, query), {
    errors: WORK_LIST_ERRORS,
    onSuccess: selection.onChange,
  });
  // Resets the select-all mutation along with the ids. Escape calls this while something is
  // selected; only with nothing selected does Escape close the open item.
  function clearSelection() {
    selectAll.reset();
    selection.onChange(new Set());
  }

  function content() {
    // The error takes the whole area only while there are no counts. If counts are at hand, a
    // failed summary leaves the list in view.
    if (!counts && summary.error !== undefined)
      return (
        <ErrorState message={errorMessage(summary.error, WORK_LIST_ERRORS, t)} onRetry={summary.refetch} />
      );
    // Has to come before the plain check for zero, which would also match and would offer a new
    // task instead of clearing the filters.
    if (total === 0 && isWorkFiltered(state)) {
      const clear = (
        <Button onClick={() => onStateChange(NO_WORK_FILTER)}>{t("workItems.filters.clear")}</Button>
      );
      return <EmptyState icon={SearchX} title={t("workItems.filters.empty")} action={clear} />;
    }
    if (total === 0)
      return (
        <EmptyState icon={ListTodo} title={props.emptyTitle} action={<NewTaskButton onCreate={onCreate} />} />
      );
    // Also reached while the counts are still loading, so a view must cope with `counts` being
    // undefined.
    const View = WORK_VIEW_COMPONENTS[state.view];
    return (
      <>
        <View
          {...{ source, query, counts, onCreate }}
          changes={change.pendingInputs}
          showProject={filters.projects !== undefined}
          onOpen={open}
        />
        <KeyHints
          hints={[
            ["J K", t("workItems.list.hint.move")],
            ["Enter", t("common.open")],
            ["S", t("workItems.field.status")],
            ["P", t("workItems.field.priority")],
            ...(props.bulk ? ([["X", t("quickActions.searchHint.select")]] as const) : []),
            ["/", t("common.search")],
          ]}
        />
      </>
    );
  }

  // "Select all" is offered only in the table and only while ids are missing: with a total of 120
  // and 50 selected, `rest` carries 120, and at 120 selected it is undefined. `selected` holds
  // plain ids, so `onApply` wraps each in an object for the batch and unwraps it before the change
  // runs. In a narrow container an open item hides the list, and the detail gets a back button.
  return (
    <Page>
      {props.header(total)}
      <div className="@container/work flex min-h-0 grow">
        <div className={cn("flex min-w-0 grow flex-col", state.workItem && "@max-4xl/work:hidden")}>
          {props.bulk && selected.length > 0 ? (
            <BulkActions
              count={selected.length}
              rest={
                state.view === "table" && total !== undefined && selected.length < total
                  ? { total, busy: selectAll.isPending, onSelect: selectAll.mutate }
                  : undefined
              }
              busy={batch.isPending}
              labels={summary.data?.labels ?? []}
              filters={filters}
              port={props.bulk}
              onApply={(apply) =>
                batch.mutate({ items: selected.map((id) => ({ id })), apply: ({ id }) => apply(id) })
              }
              onClear={clearSelection}
            />
          ) : (
            <WorkToolbar
              state={state}
              labels={summary.data?.labels ?? []}
              formerAssignees={summary.data?.formerAssignees ?? []}
              filters={filters}
              onChange={onStateChange}
            />
          )}
          <WorkListArea
            activeId={state.workItem}
            onQuickDetail={(id, isByKey) => {
              // The item opens in either case, and `detail.enter` follows only when the call came
              // from the keyboard.
              open(id);
              if (isByKey) detail.enter(id);
            }}
            onMove={state.workItem ? open : undefined}
            onEscape={selected.length > 0 ? clearSelection : state.workItem ? () => open() : undefined}
            shortcuts={props.bulk && { x: (id) => toggleKey(selection, id) }}
            onNavigate={props.onNavigate}
            onOpenNewTab={props.onOpenNewTab}
          >
            <ChangeWorkItemContext value={change.mutate}>
              <WorkSelectionContext value={props.bulk && selection}>{content()}</WorkSelectionContext>
            </ChangeWorkItemContext>
          </WorkListArea>
        </div>
        {state.workItem ? (
          <aside
            {...detail.props}
            aria-label={t("workItems.list.detail")}
            className="flex w-full flex-col overflow-hidden outline-none @4xl/work:w-[54%] @4xl/work:max-w-200 @4xl/work:shrink-0 @4xl/work:rounded-tl-lg @4xl/work:border-t @4xl/work:border-l @4xl/work:border-line"
          >
            <Button
              tone="ghost"
              size="compact"
              icon={ArrowLeft}
              className="mx-3 mt-2 self-start @4xl/work:hidden"
              onClick={() => open()}
            >
              {t("common.back")}
            </Button>
            <div className="min-h-0 grow">{props.renderQuickDetail(state.workItem)}</div>
          </aside>
        ) : (
          props.aside
        )}
      </div>
    </Page>
  );
}
