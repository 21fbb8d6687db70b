/*
 * Shows one loaded page of work items as a board, a list or swimlanes, with controls for view,
 * scope and the next page. The page keeps no state: each control sends a partial change to
 * `onChange`, and the new values return as props. Items pass through the scope filter first and
 * then to the chosen view, where `useMarkedItems` joins the running and awaiting ids to them.
 */
import type { DesktopWorkItem, WorkItemPage } from "@corvane/client-sdk/workItems/records.ts";
import { WORK_ITEM_STATUSES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { useMemo } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { BatchedScrollList } from "../../components/lists/BatchedScrollList.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { StatusHeading } from "./StatusHeading.tsx";
import { Swimlanes } from "./Swimlanes.tsx";
import { WorkItemRow } from "./WorkItemRow.tsx";
import { WorkListArea, type WorkLinkActions } from "./WorkListArea.tsx";

export const ISSUE_SCOPES = ["all", "members", "agents"] as const;
export const ISSUE_VIEWS = ["board", "list", "swimlane"] as const;

interface MarkedItems {
  readonly items: readonly DesktopWorkItem[];
  readonly runningWorkItemIds?: readonly string[] | undefined;
  readonly awaitingApprovalWorkItemIds?: readonly string[] | undefined;
}

/**
 * Joins two id lists to the items as flags. A list left out gives an empty set, so its flag is
 * false for every item. The sets are rebuilt only when the array reference changes, but the items
 * are copied on each render. Items a and b with running ids [b] give `running` false for a and
 * true for b.
 */
function useMarkedItems({ items, runningWorkItemIds, awaitingApprovalWorkItemIds }: MarkedItems) {
  const running = useMemo(() => new Set(runningWorkItemIds), [runningWorkItemIds]);
  const awaiting = useMemo(() => new Set(awaitingApprovalWorkItemIds), [awaitingApprovalWorkItemIds]);
  return items.map((item) => ({
    ...item,
    running: running.has(item.id),
    awaitingApproval: awaiting.has(item.id),
  }));
}

/** For embedding in a `WorkListArea`. */
export function CompactWorkItemList(props: MarkedItems) {
  const rows = useMarkedItems(props).map((item) => <WorkItemRow key={item.id} item={item} />);
  return <BatchedScrollList batchSize={20} items={rows} />;
}

export const WorkItemListWithCreator = (props: MarkedItems) => (
  <PageBody>
    {useMarkedItems(props).map((item) => (
      <div key={item.id} className="shrink-0">
        <WorkItemRow item={item} showProject showCreator />
      </div>
    ))}
  </PageBody>
);

const IssueBoard = (props: MarkedItems) => (
  <PageBody className="flex-row gap-2">
    {WORK_ITEM_STATUSES.map((status) => {
      // Each column filters the full list, so items keep their order within it. The flags are not
      // set yet: `CompactWorkItemList` gets the id lists through the spread and adds them. `items`
      // has to follow the spread, or every column would show all items.
      const items = props.items.filter((item) => item.status === status);
      return (
        <section key={status} className="@container w-80 shrink-0 rounded-lg bg-canvas p-1">
          <h2 className="flex h-9 px-2.5">
            <StatusHeading status={status} count={items.length} />
          </h2>
          <CompactWorkItemList {...props} items={items} />
        </section>
      );
    })}
  </PageBody>
);

const IssueLanes = (props: MarkedItems) => (
  <Swimlanes items={useMarkedItems(props)} statuses={WORK_ITEM_STATUSES} />
);

export interface IssuesListState {
  readonly scope: (typeof ISSUE_SCOPES)[number];
  readonly view: (typeof ISSUE_VIEWS)[number];
  readonly cursor: string;
}

interface ProductIssuesListPageProps extends Omit<MarkedItems, "items">, IssuesListState, WorkLinkActions {
  readonly data: WorkItemPage | undefined;
  readonly errorMessage: string | undefined;
  readonly onChange: (change: Partial<IssuesListState>) => void;
}

/** One page of the workspace's work items, read-only. */
export function ProductIssuesListPage(props: ProductIssuesListPageProps) {
  const { data, errorMessage, scope, view, onChange } = props;
  const t = useTranslate();
  // Unassigned items pass only under "all". Otherwise two booleans are compared: a MEMBER gives
  // true, which matches "members" (true) and not "agents" (false), while another assignee type
  // gives false and so counts as an agent. Stays undefined until `data` arrives, which `content`
  // takes as loading.
  const items = data?.items.filter(
    ({ assignee }) => scope === "all" || (assignee && (assignee.type === "MEMBER") === (scope === "members")),
  );
  // The three components are defined at module level, so their identity holds between renders and
  // React keeps the view mounted until `view` changes.
  const View = { board: IssueBoard, list: WorkItemListWithCreator, swimlane: IssueLanes }[view];
  function content() {
    // An error comes before the loading check, so a failed load without data does not look like an
    // endless one.
    if (errorMessage) return <ErrorState message={errorMessage} />;
    if (!items) return <LoadingState />;
    return items.length === 0 ? (
      <EmptyState title={t("workItems.list.empty")} />
    ) : (
      <View {...props} items={items} />
    );
  }
  const next = data?.nextCursor;
  return (
    <Page>
      <PageHeader
        title={t("workItems.list.label")}
        actions={
          next && <Button onClick={() => onChange({ cursor: next })}>{t("common.pagination.next")}</Button>
        }
      />
      <Toolbar>
        <SegmentedControl
          aria-label={t("workItems.filters.scope")}
          value={scope}
          choices={ISSUE_SCOPES.map((value) => ({ value, label: t(`workItems.scope.${value}`) }))}
          onValueChange={(value) => onChange({ scope: value })}
        />
        <SegmentedControl
          aria-label={t("workItems.view.label")}
          value={view}
          choices={ISSUE_VIEWS.map((value) => ({ value, label: t(`workItems.view.${value}`) }))}
          onValueChange={(value) => onChange({ view: value })}
        />
      </Toolbar>
      <WorkListArea onNavigate={props.onNavigate} onOpenNewTab={props.onOpenNewTab}>
        {content()}
      </WorkListArea>
    </Page>
  );
}
