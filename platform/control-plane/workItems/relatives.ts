import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { readersOfTask } from "./readers.ts";
import type { WorkItem } from "./services.ts";
import { findItem, isVisibleTo, visibleItems } from "./store.ts";

/** What whoever works on an item learns of others: all who read the answer have to see those, too. */

export const MAX_SUBTASKS = 100;

function isSeenByReadersOf(plane: ControlPlane, item: WorkItem, other: WorkItem): boolean {
  const readers = readersOfTask(plane, item.id);
  return readers === "everybody"
    ? readersOfTask(plane, other.id) === "everybody"
    : typeof readers === "object" && readers.every(({ actorId }) => isVisibleTo(plane, actorId, other.id));
}

export function parentOf(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): WorkItem | undefined {
  const parent = item.parentId === undefined ? undefined : findItem(plane, caller, item.parentId);
  return parent && isSeenByReadersOf(plane, item, parent) ? parent : undefined;
}

/** The latest, the oldest first. */
export const subtasksOf = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  maximum = MAX_SUBTASKS,
): WorkItem[] =>
  visibleItems(plane, caller, fragment`parent_id = ${item.id} ORDER BY position DESC LIMIT ${maximum}`)
    .toReversed()
    .filter((subtask) => isSeenByReadersOf(plane, item, subtask));
