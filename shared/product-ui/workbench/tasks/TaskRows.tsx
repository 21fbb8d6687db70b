/*
 * Lists a group's tasks as rows that open on a click and can be put in another order by dragging
 * or from their menu. One TaskDragArea has to surround the groups, while each TaskRows sets up its
 * own sortable context, whose id keeps a drag within the group. Both ways of moving end in
 * `moveTask`, with the id of the other task and whether the move goes down. A row has two memoized
 * layers: the outer one follows the drag, and the inner one with the buttons and menu is drawn
 * again only when its own props or state change.
 */
import {
  closestCenter,
  DndContext,
  PointerSensor,
  useSensor,
  useSensors,
  type CollisionDetection,
  type DragEndEvent,
} from "@dnd-kit/core";
import {
  hasSortableData,
  SortableContext,
  useSortable,
  verticalListSortingStrategy,
} from "@dnd-kit/sortable";
import ArrowDown from "lucide-react/icons/arrow-down";
import ArrowUp from "lucide-react/icons/arrow-up";
import Cloud from "lucide-react/icons/cloud";
import { memo, useMemo, useState, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { MOUSE_ONLY } from "../../components/lists/mouseOnly.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { DesensitizationBadge } from "../../desensitization/DesensitizationBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreenState, useStableScreen } from "../state/screen.ts";
import { sessionTitle } from "../state/sessions.ts";
import { moveTask, openTask } from "../state/tasks.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { TaskMenuItems } from "./TaskMenuItems.tsx";
import { useListedTaskStatus, type describeStatus } from "./taskStatus.ts";

/**
 * Also sets the height given by `firstRowsHeight`, which counts one line more for the button. 3
 * tasks take 3 * 33 = 99 pixels and 20 take 9 * 33 = 297. An empty group still takes 33, for its
 * note.
 */
const FIRST_ROWS = 8;
/**
 * Added with each click on the button, so the limit goes from 8 to 58 and then to 108.
 */
const MORE_ROWS = 50;
/** In pixels, with the gap below it. */
const ROW_HEIGHT = 33;
/**
 * The drag listeners sit on the same button that opens the task. Without a distance to cover
 * first, a plain press would already begin a drag; below 6 pixels it remains a click.
 */
const POINTER_OPTIONS = { activationConstraint: { distance: 6 } };

/** A row's buttons take no room until it is pointed at, focused, or its menu is open. */
export const rowActionsClass =
  "flex w-0 shrink-0 overflow-hidden group-[:hover]:w-auto group-has-focus-visible:w-auto group-has-[[aria-haspopup][aria-expanded=true]]:w-auto";

/**
 * Includes undefined, for a state that has no tone. StatusMark then draws nothing.
 */
type Status = ReturnType<typeof describeStatus>;

/** What something is doing or waiting for, at the end of its row. */
export const StatusMark = ({ status }: { readonly status: Status }) =>
  status?.tone === "accent" ? (
    <span role="img" aria-label={status.label} className="flex">
      <Spinner className="size-3.5 text-accent-ink" />
    </span>
  ) : (
    status && <Badge tone={status.tone}>{status.label}</Badge>
  );

interface TaskRowProps {
  readonly session: LocalWorkbenchSession;
  /**
   * The neighbours among the rows on show, not in the whole group. The first row has no previous
   * one and the last no next one, which leaves out the matching menu entry.
   */
  readonly previousId: string | undefined;
  readonly nextId: string | undefined;
  readonly indented: boolean;
}

/**
 * The view counts as well: while "archived" is open, for example, no row is marked, though a task
 * may still be selected.
 */
const useIsSelected = (id: string) =>
  useScreenState(({ selectedId, view }) => selectedId === id && view === "task");

/** Every row of a list is told of each change to its order, so what it holds stands apart. */
const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  const { id } = props.session;
  const selected = useIsSelected(id);
  // The node ref goes to the whole list item, but the listeners only to the title button, so the
  // row moves as one while a press on its menu starts no drag. Of the transform only `y` is used,
  // which keeps rows in their column.
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id });
  return (
    <li
      ref={setNodeRef}
      data-session-id={id}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
      className={cn(
        "group flex h-8 items-center rounded-md hover:bg-fill",
        selected && "bg-fill",
        isDragging && "relative z-10 bg-raised shadow-overlay",
      )}
    >
      <RowContent {...props} listeners={listeners} />
    </li>
  );
});

interface RowContentProps extends TaskRowProps {
  /**
   * Has to keep its identity between draws, as a new object would defeat the memo of RowContent.
   */
  readonly listeners: ReturnType<typeof useSortable>["listeners"];
}

/**
 * Props are compared one by one. When a task moves, only the rows whose session, neighbours or
 * listeners differ are drawn again, and not each one that dnd-kit notifies.
 */
const RowContent = memo(function RowContent({
  session,
  previousId,
  nextId,
  indented,
  listeners,
}: RowContentProps) {
  const t = useTranslate();
  const screen = useStableScreen();
  const selected = useIsSelected(session.id);
  // Takes the place of the time: the row shows when the task was updated only if there is no
  // status.
  const status = useListedTaskStatus(session);
  const title = sessionTitle(session);
  return (
    <>
      <button
        type="button"
        aria-current={selected || undefined}
        className={cn(
          "flex h-full min-w-0 grow items-center gap-2 rounded-md pr-2 text-left -outline-offset-2",
          indented ? "pl-9" : "pl-2.5",
        )}
        onClick={() => openTask(screen, session)}
        onDoubleClick={() => screen.actions.renameSession && screen.store.set({ renaming: session })}
        {...listeners}
      >
        <span title={title} className={cn("grow truncate", selected && "font-medium")}>
          {title}
        </span>
        {session.desensitizationEnabled && <DesensitizationBadge />}
        {session.executionLocation === "cloud" && (
          <Cloud
            role="img"
            aria-label={t("desktop.workbench.execution.cloud")}
            className="size-3.5 shrink-0 text-muted"
          />
        )}
        <StatusMark status={status} />
        {!status && (
          <RelativeTime
            narrow
            value={session.updatedAt}
            className="shrink-0 text-xs text-muted group-[:hover]:hidden"
          />
        )}
      </button>
      <div className={rowActionsClass}>
        <ActionMenu name={title} className="-outline-offset-2">
          <TaskMenuItems session={session}>
            {previousId && (
              <DropdownMenuItem
                icon={ArrowUp}
                onSelect={() => moveTask(screen, session.id, previousId, false)}
              >
                {t("desktop.workbench.moveUp")}
              </DropdownMenuItem>
            )}
            {nextId && (
              <DropdownMenuItem icon={ArrowDown} onSelect={() => moveTask(screen, session.id, nextId, true)}>
                {t("desktop.workbench.moveDown")}
              </DropdownMenuItem>
            )}
          </TaskMenuItems>
        </ActionMenu>
      </div>
    </>
  );
});

/** What a group's first rows take, with the button for more. */
export const firstRowsHeight = (count: number): number =>
  ROW_HEIGHT * Math.min(Math.max(count, 1), FIRST_ROWS + 1);

/** The same array for the same order, as a new one would draw every row again. */
const useIds = (order: string) => useMemo(() => order.split(","), [order]);

/**
 * What the library's guard accepts, which covers the dragged item and the drop targets alike, so
 * `groupOf` serves both.
 */
type Sortable = Parameters<typeof hasSortableData>[0];

/**
 * The container id comes from the SortableContext around the row. None is passed in this code, so
 * dnd-kit generates a distinct one for each group.
 */
const groupOf = (entry: Sortable) =>
  hasSortableData(entry) ? entry.data.current.sortable.containerId : undefined;

/** A task stays in its group. */
const closestInGroup: CollisionDetection = ({ active, droppableContainers, ...rest }) =>
  closestCenter({
    ...rest,
    active,
    droppableContainers: droppableContainers.filter((each) => groupOf(each) === groupOf(active)),
  });

/** Surrounds all groups, as one for each would take most of the time in which the list appears. */
export function TaskDragArea({ children }: { readonly children: ReactNode }) {
  const screen = useStableScreen();
  // The pointer is the only sensor. Without one, the order is changed through the entries for
  // moving up and down in a row's menu.
  const sensors = useSensors(useSensor(PointerSensor, POINTER_OPTIONS));
  function onDragEnd({ active, over }: DragEndEvent) {
    // Nothing moves if the row is dropped over no target or on itself. The two guards also narrow
    // the types, so that the index can be read below.
    if (!over || active.id === over.id || !hasSortableData(active) || !hasSortableData(over)) return;
    // The indexes are comparable because the collision detection admits only targets of the same
    // group. Dragging from index 1 to 4 goes down, from 4 to 1 up.
    const isDown = active.data.current.sortable.index < over.data.current.sortable.index;
    moveTask(screen, String(active.id), String(over.id), isDown);
  }
  return (
    <DndContext
      sensors={sensors}
      accessibility={MOUSE_ONLY}
      collisionDetection={closestInGroup}
      onDragEnd={onDragEnd}
    >
      {children}
    </DndContext>
  );
}

/** One group's tasks, which can be dragged into another order. */
export function TaskRows({
  tasks,
  indented = false,
}: {
  readonly tasks: readonly LocalWorkbenchSession[];
  readonly indented?: boolean;
}) {
  const t = useTranslate();
  // Belongs to this one group, which therefore grows by itself and starts with 8 rows again after
  // it was unmounted.
  const [limit, setLimit] = useState(FIRST_ROWS);
  const selectedId = useScreenState((state) => state.selectedId);
  // The selected task stays visible beyond the limit. With 30 tasks and the one at index 20
  // selected, 9 rows appear, that one last, and the button offers the other 21.
  const shown = tasks.filter(({ id }, index) => index < limit || id === selectedId);
  // Joined to a string so that an unchanged order compares as equal and yields the same array.
  // This relies on ids without commas. An empty group would give one empty id, but it returns
  // before the ids are used.
  const ids = useIds(shown.map(({ id }) => id).join());
  const noteClass = cn("flex h-8 w-full items-center text-sm text-muted", indented ? "pl-9" : "pl-2.5");

  // Has to come after the hooks: a group that becomes empty, or stops being so, must still call
  // the same ones.
  if (tasks.length === 0) return <p className={noteClass}>{t("desktop.workbench.noTasks")}</p>;
  return (
    <>
      <SortableContext items={ids} strategy={verticalListSortingStrategy}>
        <ul className="flex flex-col gap-px">
          {shown.map((session, index) => (
            <TaskRow
              key={session.id}
              session={session}
              previousId={ids[index - 1]}
              nextId={ids[index + 1]}
              indented={indented}
            />
          ))}
        </ul>
      </SortableContext>
      {shown.length < tasks.length && (
        <button
          type="button"
          className={cn(noteClass, "rounded-md -outline-offset-2 hover:bg-fill")}
          onClick={() => setLimit(limit + MORE_ROWS)}
        >
          {t("desktop.workbench.showMore", { count: tasks.length - shown.length })}
        </button>
      )}
    </>
  );
}
