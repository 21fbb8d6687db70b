import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { readersOfTask } from "./readers.ts";
import type { WorkItem } from "./services.ts";
import { among, findItem, isHiddenFromAnyOf, visibleItems } from "./store.ts";

/** What whoever works on an item learns of others: all who read the answer have to see those, too. */

export const MAX_SUBTASKS = 100;

function seenByReadersOf(plane: ControlPlane, item: WorkItem, others: readonly WorkItem[]): WorkItem[] {
  if (others.length === 0) return [];
  const readers = readersOfTask(plane, item.id);
  if (readers === "everybody") return others.filter(({ id }) => readersOfTask(plane, id) === "everybody");
  if (typeof readers !== "object") return [];
  const hidden = allRows(
    plane,
    fragment`SELECT id FROM work_items AS item WHERE id IN ${among(others.map(({ id }) => id))}
      AND ${isHiddenFromAnyOf(readers.map(({ actorId }) => actorId))}`,
  );
  return others.filter(({ id }) => !hidden.some((row) => row["id"] === id));
}

export function parentOf(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): WorkItem | undefined {
  const parent = item.parentId === undefined ? undefined : findItem(plane, caller, item.parentId);
  return parent && seenByReadersOf(plane, item, [parent])[0];
}

/** What has to be done before it. */
export const blockersOf = (plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): WorkItem[] =>
  seenByReadersOf(
    plane,
    item,
    visibleItems(
      plane,
      caller,
      fragment`id IN (SELECT blocker_id FROM work_dependencies WHERE work_item_id = ${item.id})`,
    ),
  );

/** The latest, the oldest first. */
export const subtasksOf = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  maximum = MAX_SUBTASKS,
): WorkItem[] =>
  seenByReadersOf(
    plane,
    item,
    visibleItems(
      plane,
      caller,
      fragment`parent_id = ${item.id} ORDER BY position DESC LIMIT ${maximum}`,
    ).toReversed(),
  );
