import FolderKanban from "lucide-react/icons/folder-kanban";
import { memo } from "react";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { workChipClass } from "../fields/chips.tsx";
import { SelectionBox } from "./BulkActions.tsx";
import { AssigneeCell, AttentionChips, Counts, DueCell, FieldCell, LabelChips } from "./cells.tsx";
import type { ListedWorkItem } from "./context.ts";
import { WorkItemFrame, WorkItemLink } from "./WorkListArea.tsx";

interface WorkItemRowProps {
  readonly item: ListedWorkItem;
  readonly showProject?: boolean;
  /**
   * Unlike the due date or the labels, the creator stays visible at any width once this is set.
   */
  readonly showCreator?: boolean;
}

/** In pixels. */
export const ROW_HEIGHT = 38;

/** One line. As the list narrows, it drops what matters least. */
export const WorkItemRow = memo(function WorkItemRow({ item, showProject, showCreator }: WorkItemRowProps) {
  // Called even when showCreator is off, since hooks have to run in the same order on each render.
  const nameOf = useMemberNames();
  // The frame's h-9.5 is 9.5 × 4 = 38 px at Tailwind's default spacing and a 16 px root font,
  // which is ROW_HEIGHT. Change both together.
  return (
    <WorkItemFrame
      itemId={item.id}
      className="flex h-9.5 items-center gap-1.5 rounded-md pr-3 pl-1.5 [content-visibility:auto] hover:bg-fill/50"
    >
      <SelectionBox item={item} />
      <FieldCell item={item} field="priority" />
      <span className="hidden min-w-15 shrink-0 text-sm text-muted tabular-nums @md:block">
        {item.identifier}
      </span>
      <FieldCell item={item} field="status" />
      <WorkItemLink item={item} className="truncate" />
      <span className="hidden shrink-0 gap-2 pl-1 @lg:flex">
        <Counts item={item} />
      </span>
      <span className="ml-auto flex shrink-0 items-center gap-1.5 pl-2">
        <AttentionChips item={item} />
        <span className="hidden @5xl:contents">
          <LabelChips item={item} />
          {showProject && item.projectName && (
            <span className={workChipClass}>
              <FolderKanban aria-hidden="true" className="size-3 shrink-0" />
              <span className="truncate">{item.projectName}</span>
            </span>
          )}
        </span>
        <span className="hidden @lg:contents">
          <DueCell item={item} />
        </span>
        {showCreator && (
          <span className="w-24 truncate text-sm text-muted">
            {nameOf(item.createdBy, item.creatorLabel)}
          </span>
        )}
        <span className="flex min-w-10 justify-end">
          <AssigneeCell item={item} />
        </span>
        <RelativeTime
          value={item.updatedAt}
          className="hidden w-22 truncate text-right text-xs text-muted @3xl:block"
        />
      </span>
    </WorkItemFrame>
  );
});
