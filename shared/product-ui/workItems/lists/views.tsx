/*
 * Renders one work search in four interchangeable ways: grouped rows, a board, a table and
 * swimlanes. The grouped rows and the board read one query per status, while the table and the
 * swimlanes read a single query across statuses. These reads go through useWorkItems, which lays
 * pending changes over the loaded pages, so an item that has just moved shows in its new place
 * before the server's answer does. The counts come in from the caller and may arrive late; the
 * grouped rows need them to hide empty groups and to reserve height, which keeps groups further
 * down from being read too early.
 */
import { WORK_ITEM_STATUSES, type WorkItemStatus } from "@corvane/client-sdk/workItems/vocabulary.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import Plus from "lucide-react/icons/plus";
import { use, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton, SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { firstListHeight, ItemsWhenNear, WhenNear } from "../../components/lists/WhenNear.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import type { CursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { workStatusLabel } from "../fields/labels.ts";
import { WorkSelectionContext } from "./BulkActions.tsx";
import { StatusDropZone, WorkDragArea, WorkItemCard } from "./board.tsx";
import { AssigneeCell, AttentionChips, DueCell, FieldCell, LabelChips } from "./cells.tsx";
import { ActiveWorkItemContext, type ListedWorkItem } from "./context.ts";
import { StatusHeading } from "./StatusHeading.tsx";
import { Swimlanes } from "./Swimlanes.tsx";
import { ROW_HEIGHT, WorkItemRow } from "./WorkItemRow.tsx";
import { WorkItemLink } from "./WorkListArea.tsx";
import { useWorkItems, type WorkSearch } from "./workSource.ts";

/**
 * Also caps the height reserved for a group: with 60 matches, room is held for the 25 rows of its
 * first page.
 */
const GROUP_PAGE_SIZE = 25;
/** More would hold up the counts. */
const GROUPS_AHEAD = 2;
export const WORK_LIST_ERRORS = { fallback: "workItems.errors.loadFailed" } as const;

/** In a list, what needs attention comes first; on a board, work flows from left to right. */
const LIST_ORDER = ["BLOCKED", "IN_REVIEW", "IN_PROGRESS", "TODO", "BACKLOG", "DONE", "CANCELLED"] as const;

/**
 * One props shape for the four views, so that a caller can swap the component and keep the props.
 * It carries the source, query and pending changes of WorkSearch along.
 */
export interface WorkViewProps extends WorkSearch {
  /** Absent while the first counts load. */
  readonly counts: Readonly<Record<string, number>> | undefined;
  readonly showProject: boolean;
  readonly onOpen: (id: string) => void;
  /**
   * Undefined where nothing can be created; the add buttons then render nothing.
   */
  readonly onCreate: ((status: WorkItemStatus) => void) | undefined;
}

type GroupProps = WorkViewProps & { readonly status: WorkItemStatus };

const shownStatuses = (order: readonly WorkItemStatus[], { query: { statuses = [] } }: WorkSearch) =>
  order.filter((status) => statuses.length === 0 || statuses.includes(status));

/**
 * Replaces the search's own statuses and limit by those of one group. The query is part of the
 * cache key in useWorkItems, so GroupAhead and GroupRows have to build it here alike; otherwise
 * what was read ahead would be read a second time. The single status also makes withChanges drop
 * an item from this group as soon as a pending change moves it elsewhere.
 */
const useGroup = ({ status, ...search }: GroupProps) =>
  useWorkItems({ ...search, query: { ...search.query, statuses: [status], limit: GROUP_PAGE_SIZE } });

function AddButton({ status, onCreate }: GroupProps) {
  const t = useTranslate();
  const label = t("workItems.list.addTo", { status: workStatusLabel(status, t) });
  return onCreate && <IconButton size="compact" icon={Plus} label={label} onClick={() => onCreate(status)} />;
}

/** For what doesn't end where the list does. */
function MoreButton({ query }: { readonly query: CursorQuery<unknown> }) {
  const t = useTranslate();
  if (!query.hasMore) return null;
  return (
    <Button
      tone="ghost"
      size="compact"
      className="m-1 text-muted"
      busy={query.isLoadingMore}
      onClick={query.loadMore}
    >
      {t("common.loadMore")}
    </Button>
  );
}

/** Reads a group that will probably be in view, while the counts that tell so are still on their way. */
function GroupAhead(props: GroupProps) {
  // The result is dropped on purpose: the call fills the cache under the key that GroupRows uses
  // once the counts are there.
  useGroup(props);
  return null;
}

type ListGroupProps = GroupProps & { readonly firstHeight: number };

/**
 * Height of the first page, known from the counts before a row is loaded. A count of 8 gives 8
 * rows, a count of 60 gives 25, and absent counts give 0.
 */
const firstRowsHeight = ({ status, counts }: GroupProps) =>
  Math.min(counts?.[status] ?? 0, GROUP_PAGE_SIZE) * ROW_HEIGHT;

/**
 * Mounted through WhenNear, so its read starts when the group comes near the view and not when the
 * list is first shown. The same query feeds the rows and the LoadMore below them.
 */
function GroupRows(props: ListGroupProps) {
  const { showProject, firstHeight } = props;
  const items = useGroup(props);
  return (
    <>
      <AsyncView
        query={items}
        errors={WORK_LIST_ERRORS}
        skeleton={
          // With all its height, or the next groups would come into view and be read, too.
          <div className="overflow-hidden" style={{ height: firstRowsHeight(props) }}>
            <SkeletonRows className="px-2" />
          </div>
        }
      >
        {(rows) => (
          <ItemsWhenNear
            items={rows}
            itemKey={({ id }) => id}
            heightOf={() => ROW_HEIGHT}
            firstHeight={firstHeight}
          >
            {(item) => <WorkItemRow item={item} showProject={showProject} />}
          </ItemsWhenNear>
        )}
      </AsyncView>
      <LoadMore query={items} />
    </>
  );
}

function ListGroup(props: ListGroupProps) {
  const { status, counts, changes, firstHeight } = props;
  const t = useTranslate();
  const [open, setOpen] = useState(true);
  // Absent counts and a count of zero both become 0 here. The heading still tells them apart, as
  // it is passed undefined while the counts load.
  const count = counts?.[status] ?? 0;
  // The counts may lag behind a write, so an empty group is shown nevertheless when a pending
  // change moves an item into it. While the counts load, groups without such a change stay hidden
  // and ListView shows its skeleton instead.
  if (count === 0 && !changes.some(({ patch }) => "status" in patch && patch.status === status)) return null;
  return (
    <section aria-label={workStatusLabel(status, t)} className="pb-1">
      <h2 className="sticky top-0 z-10 bg-surface pb-0.5">
        <span className="flex items-center rounded-md bg-canvas pr-1">
          <button
            type="button"
            aria-expanded={open}
            className="flex h-8.5 min-w-0 grow items-center gap-2.5 rounded-md pl-3 focus-visible:-outline-offset-2"
            onClick={() => setOpen(!open)}
          >
            <ChevronRight
              aria-hidden="true"
              className={cn("size-3.5 text-muted transition-transform", open && "rotate-90")}
            />
            <StatusHeading status={status} count={counts && count} />
          </button>
          <AddButton {...props} />
        </span>
      </h2>
      {open && (
        <WhenNear height={firstRowsHeight(props)} firstHeight={firstHeight}>
          {() => <GroupRows {...props} />}
        </WhenNear>
      )}
    </section>
  );
}

function ListView(props: WorkViewProps) {
  // Each group carries the whole props, because GroupAhead, ListGroup and firstRowsHeight take the
  // search, the counts and the status together.
  const groups = shownStatuses(LIST_ORDER, props).map((status) => ({ ...props, status }));
  // Sums the reserved rows of the groups above, without their headings. With counts of 3 and 40
  // for the first two groups, the third has 3 + 25 = 28 rows before it. That is taken off the
  // first list height, so what is left for later groups shrinks and can fall below zero.
  const heightBefore = (index: number) =>
    groups.slice(0, index).reduce((sum, group) => sum + firstRowsHeight(group), 0);
  return (
    <div data-tab-scroll-root="work-list" className="min-h-0 grow overflow-y-auto px-6 pb-4">
      {groups.map((group, index) => (
        <ListGroup key={group.status} {...group} firstHeight={firstListHeight() - heightBefore(index)} />
      ))}
      {!props.counts && (
        <>
          {groups.slice(0, GROUPS_AHEAD).map((group) => (
            <GroupAhead key={group.status} {...group} />
          ))}
          <SkeletonRows className="px-2" />
        </>
      )}
    </div>
  );
}

/**
 * A column reads its first page as soon as it is mounted, whatever the counts say. It also stays
 * when it has no cards, unlike a list group, so that it can still take a dropped card.
 */
function BoardColumn(props: GroupProps) {
  const { status, counts } = props;
  const t = useTranslate();
  const items = useGroup(props);
  const label = workStatusLabel(status, t);
  return (
    <StatusDropZone status={status} aria-label={label} className="flex w-54 max-w-64 grow flex-col">
      <h2 className="flex h-10 shrink-0 items-center pr-1.5 pl-3">
        <StatusHeading status={status} count={counts && (counts[status] ?? 0)} />
        <AddButton {...props} />
      </h2>
      <AsyncView
        query={items}
        errors={WORK_LIST_ERRORS}
        skeleton={<Skeleton className="mx-1.5 h-22 rounded-lg" />}
      >
        {(cards) => (
          <VirtualList
            aria-label={label}
            items={cards}
            itemKey={({ id }) => id}
            estimatedHeight={100}
            className="px-1.5"
            footer={<LoadMore query={items} />}
          >
            {(item) => <WorkItemCard item={item} />}
          </VirtualList>
        )}
      </AsyncView>
    </StatusDropZone>
  );
}

/**
 * The drag area encloses the columns together, since a card is dragged from one drop zone to
 * another.
 */
const BoardView = (props: WorkViewProps) => (
  <WorkDragArea>
    <div data-tab-scroll-root="work-board" className="flex min-h-0 grow gap-2 overflow-x-auto px-6 pb-3">
      {shownStatuses(WORK_ITEM_STATUSES, props).map((status) => (
        <BoardColumn key={status} {...props} status={status} />
      ))}
    </div>
  </WorkDragArea>
);

function TableView(props: WorkViewProps) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  // Takes the search as it is, with the caller's own statuses and without a limit of its own, so
  // one cursor runs through the table.
  const items = useWorkItems(props);
  const activeId = use(ActiveWorkItemContext);
  const selection = use(WorkSelectionContext);
  // Gives the cell callbacks below their item type, so that the column list needs no annotations.
  const column = (id: string, header: string, width: number, cell: Column<ListedWorkItem>["cell"]) => ({
    id,
    header,
    width,
    cell,
  });
  const muted = (text: string | undefined) => <span className="text-sm text-muted">{text}</span>;
  const field = (name: "status" | "priority") =>
    column(name, t(`workItems.field.${name}`), 136, (item) => (
      <span className="-mx-2 flex">
        <FieldCell item={item} field={name} variant="property" />
      </span>
    ));
  // The project column is built in any case and filtered out at the end when showProject is false,
  // which keeps the order of the columns in one place.
  const columns = [
    column("identifier", t("workItems.list.identifier"), 96, (item) => muted(item.identifier)),
    column("title", t("workItems.field.title"), 320, (item) => (
      <span className="flex items-center gap-2">
        <WorkItemLink
          item={item}
          className="truncate after:hidden focus-visible:text-accent-ink focus-visible:underline"
        />
        <AttentionChips item={item} />
      </span>
    )),
    field("status"),
    field("priority"),
    column("assignee", t("workItems.field.assignee"), 160, (item) => <AssigneeCell item={item} showNames />),
    column("due", t("workItems.field.dueDate"), 160, (item) => <DueCell item={item} />),
    column("project", t("workItems.field.project"), 160, (item) => muted(item.projectName)),
    column("labels", t("workItems.field.labels"), 152, (item) => (
      <span className="flex gap-1">
        <LabelChips item={item} />
      </span>
    )),
    column("creator", t("workItems.field.creator"), 112, (item) =>
      muted(nameOf(item.createdBy, item.creatorLabel)),
    ),
    column("updated", t("common.updatedAt"), 112, (item) => (
      <RelativeTime value={item.updatedAt} className="text-sm text-muted" />
    )),
  ].filter(({ id }) => props.showProject || id !== "project");
  return (
    <div className="flex min-h-0 grow flex-col px-6">
      <AsyncView query={items} errors={WORK_LIST_ERRORS}>
        {(rows) => (
          <DataTable
            aria-label={t("workItems.list.label")}
            columns={columns}
            rows={rows}
            rowKey={({ id }) => id}
            activeKey={activeId}
            selection={selection}
            onOpen={({ id }) => props.onOpen(id)}
            footer={<LoadMore query={items} />}
          />
        )}
      </AsyncView>
    </div>
  );
}

/**
 * Lanes are built from the cards loaded so far, so they can be incomplete. The footer says so with
 * the number of loaded cards for as long as another page exists, and disappears with the last one.
 */
function SwimlaneView(props: WorkViewProps) {
  const t = useTranslate();
  // Asks for larger pages than a group does, because one page is spread over the lanes and
  // statuses together.
  const items = useWorkItems({ ...props, query: { ...props.query, limit: 100 } });
  return (
    <AsyncView query={items} errors={WORK_LIST_ERRORS} skeleton={<SkeletonRows className="px-8" />}>
      {(cards) => (
        <Swimlanes
          items={cards}
          statuses={shownStatuses(WORK_ITEM_STATUSES, props)}
          counts={props.counts}
          footer={
            items.hasMore && (
              <p className="flex shrink-0 items-center justify-center border-t border-line text-sm text-muted">
                {t("workItems.list.partialLanes", { count: cards.length })}
                <MoreButton query={items} />
              </p>
            )
          }
        />
      )}
    </AsyncView>
  );
}

/**
 * The keys are the names by which a caller picks a view. An added view has to accept WorkViewProps
 * like the others.
 */
export const WORK_VIEW_COMPONENTS = {
  list: ListView,
  board: BoardView,
  table: TableView,
  swimlane: SwimlaneView,
};
