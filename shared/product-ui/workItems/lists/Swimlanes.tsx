/*
 * Lays items out in a grid, with a column for each status and a collapsible lane for each first
 * assignee. Items are grouped by `laneOf`, the lanes are sorted, and each lane's items are then
 * divided among drop zones by status. One `WorkDragArea` surrounds all lanes, and `laneOf` also
 * decides which drops are accepted, so a zone takes only cards of its own lane.
 */
import ChevronRight from "lucide-react/icons/chevron-right";
import type { ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { useFormat } from "../../i18n/useTranslate.ts";
import { WorkAssignees } from "../fields/chips.tsx";
import { StatusDropZone, WorkDragArea, WorkItemCard } from "./board.tsx";
import type { ListedWorkItem } from "./context.ts";
import { StatusHeading } from "./StatusHeading.tsx";

/**
 * Unassigned items share the empty id as their key.
 */
const laneOf = (item: ListedWorkItem) => item.assignee?.id ?? "";

interface SwimlanesProps {
  readonly items: readonly ListedWorkItem[];
  readonly statuses: readonly string[];
  /**
   * When given, a status without an entry counts as 0; when left out, the headings show no number.
   */
  readonly counts?: Readonly<Record<string, number>> | undefined;
  readonly footer?: ReactNode;
}

/** A board with a lane for each first assignee. */
export function Swimlanes({ items, statuses, counts, footer }: SwimlanesProps) {
  const format = useFormat();
  const nameOf = useMemberNames();
  // The unassigned lane goes last, then names decide. For "u1" against the empty id the difference
  // is 0 - 1 = -1, so "u1" comes first; two real ids give 0 and fall through to the name
  // comparison. `members[0]` exists in every group, because `Map.groupBy` makes a group only for a
  // key it has met.
  const lanes = Array.from(Map.groupBy(items, laneOf), ([id, members]) => ({
    id,
    members,
    first: members[0],
    name: nameOf(id, members[0]?.assignee?.displayName),
  })).toSorted((one, other) => Number(!one.id) - Number(!other.id) || format.compare(one.name, other.name));
  // An empty column is only a place to drop.
  const widthOf = (status: string) => (items.some((item) => item.status === status) ? "w-54" : "w-36");
  // Column widths depend on all items, not on those of one lane, so the headings and the zones of
  // every lane line up.
  return (
    <WorkDragArea>
      <div data-tab-scroll-root="swimlanes" className="min-h-0 grow overflow-auto">
        <div className="w-fit px-6 pb-4">
          <div className="sticky top-0 z-10 flex gap-2 bg-surface">
            {statuses.map((status) => (
              <h2 key={status} className={cn("flex h-9 px-3", widthOf(status))}>
                <StatusHeading status={status} count={counts && (counts[status] ?? 0)} />
              </h2>
            ))}
          </div>
          {lanes.map(({ id, members, first }) => (
            <details key={id} open className="group/lane border-t border-line not-last:open:pb-3">
              <summary className="sticky left-6 flex h-10 w-fit cursor-pointer items-center gap-2 rounded-md px-2.5 font-medium">
                <WorkAssignees
                  showNames
                  assignees={first?.assignee && [first.assignee]}
                  avatarUrls={first?.avatarUrls}
                />
                <span className="text-sm font-normal text-muted tabular-nums">{members.length}</span>
                <ChevronRight
                  aria-hidden="true"
                  className="size-3.5 text-muted transition-transform group-open/lane:rotate-90"
                />
              </summary>
              <div className="flex gap-2">
                {statuses.map((status) => (
                  <StatusDropZone
                    key={status}
                    status={status}
                    lane={id}
                    accepts={(item) => laneOf(item) === id}
                    className={cn("px-1.5 pt-1.5", widthOf(status))}
                  >
                    {members
                      .filter((item) => item.status === status)
                      .map((item) => (
                        <WorkItemCard key={item.id} item={item} />
                      ))}
                  </StatusDropZone>
                ))}
              </div>
            </details>
          ))}
        </div>
      </div>
      {footer}
    </WorkDragArea>
  );
}
