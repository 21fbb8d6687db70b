import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import type { Readers } from "../audiences/services.ts";
import { findProject, isSeenByAll, listProjectResources } from "../projects/services.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import { readersOfTask } from "./readers.ts";
import type { WorkItem } from "./services.ts";
import { among, findItem, isHiddenFromAnyOf, isVisibleItem, projectOf, visibleItems } from "./store.ts";

/**
 * What the readers of an item learn of what is around it. Whoever has single items of a private project knows its name,
 * and nothing else of it. Agents write for all who read the item, so all of these have to see what an agent is told.
 */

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

/** What its project is about, as lines for models. */
export function projectLines(plane: ControlPlane, item: WorkItem, readers: Readers | undefined): string[] {
  const project = projectOf(plane, item);
  if (!project) return [];
  const isSeen =
    typeof readers === "object"
      ? isSeenByAll(
          plane,
          project,
          readers.map(({ actorId }) => actorId),
        )
      : readers === "everybody" && project.visibility === "TENANT";
  if (!isSeen) return [project.name];
  return [
    `${project.name}: ${project.description}`,
    ...listProjectResources(plane, project).map(({ label, reference }) => `- ${label}: ${reference}`),
  ];
}

/** Whether they may take items out of it: elsewhere, others read what its people have said there. */
export const mayMoveFrom = (plane: ControlPlane, caller: WorkspaceCaller, projectId = ""): boolean =>
  projectId === "" || findProject(plane, caller, projectId) !== undefined;

/** A condition on what was made of a subtask, whose title and result it holds. Without one it is the item's own. */
export const isOfVisibleSubtask = ({ actorId }: WorkspaceCaller, subtaskId: Fragment): Fragment =>
  fragment`(${subtaskId} IS NULL OR EXISTS (
    SELECT 1 FROM work_items AS item WHERE item.id = ${subtaskId} AND ${isVisibleItem(actorId)}))`;

export const countSubtasks = (plane: ControlPlane, { actorId }: WorkspaceCaller, { id }: WorkItem): number =>
  Number(
    allRows(
      plane,
      fragment`SELECT count(*) AS total FROM work_items AS item WHERE parent_id = ${id} AND ${isVisibleItem(actorId)}`,
    )[0]?.["total"],
  );
