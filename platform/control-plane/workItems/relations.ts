import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { addEntry, announceChange, callerActor } from "./activity.ts";
import { labelIdsOf, labelTable } from "./labels.ts";
import { presenter } from "./presenter.ts";
import { requireChangeable } from "./requests.ts";
import { requireItem, requireWritable, visibleItems } from "./store.ts";
import { updateItem } from "./writes.ts";

export const labelsOf = (plane: ControlPlane, caller: WorkspaceCaller, workItemId: string) =>
  labelTable.list(plane, caller, { where: { id: labelIdsOf(plane, workItemId) } });

export const setLabel = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  labelId: string,
  attached: boolean,
) =>
  plane.transaction(() => {
    const item = requireChangeable(caller, requireWritable(plane, caller, id));
    const { name } = labelTable.get(plane, caller, labelId);
    const { changes } = attached
      ? plane.sql.run`INSERT OR IGNORE INTO work_item_labels VALUES (${id}, ${labelId})`
      : plane.sql.run`DELETE FROM work_item_labels WHERE work_item_id = ${id} AND label_id = ${labelId}`;
    if (changes > 0) {
      addEntry(plane, item, callerActor(plane, caller), attached ? "LABEL_ATTACHED" : "LABEL_DETACHED", name);
      announceChange(plane, item);
    }
    return labelsOf(plane, caller, id);
  });

export function dependenciesOf(plane: ControlPlane, caller: WorkspaceCaller, workItemId: string) {
  const { id } = requireItem(plane, caller, workItemId);
  const { detail } = presenter(plane, caller);
  return {
    blockers: visibleItems(
      plane,
      caller,
      fragment`id IN (SELECT blocker_id FROM work_dependencies WHERE work_item_id = ${id})`,
    ).map(detail),
    blocked: visibleItems(
      plane,
      caller,
      fragment`id IN (SELECT work_item_id FROM work_dependencies WHERE blocker_id = ${id})`,
    ).map(detail),
  };
}

const waitsFor = ({ sql }: ControlPlane, id: string, blockerId: string) =>
  sql.get`WITH RECURSIVE chain (id) AS (
      SELECT ${id} UNION SELECT blocker_id FROM work_dependencies JOIN chain ON work_item_id = chain.id
    ) SELECT 1 FROM chain WHERE id = ${blockerId}` !== undefined;

export const setDependency = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  version: string,
  blockerId: string,
  linked: boolean,
) =>
  plane.transaction(() => {
    const current = requireChangeable(caller, requireWritable(plane, caller, id, version));
    const blocker = requireItem(plane, caller, blockerId);
    if (linked && waitsFor(plane, blockerId, id)) throw new ApiError(422, "WORK_DEPENDENCY_CYCLE");
    const { changes } = linked
      ? plane.sql.run`INSERT OR IGNORE INTO work_dependencies VALUES (${id}, ${blockerId})`
      : plane.sql.run`DELETE FROM work_dependencies WHERE work_item_id = ${id} AND blocker_id = ${blockerId}`;
    // Pages count on the next version even when nothing has changed.
    const item = updateItem(plane, caller, current, {});
    if (changes === 0) return;
    addEntry(
      plane,
      item,
      callerActor(plane, caller),
      linked ? "DEPENDENCY_LINKED" : "DEPENDENCY_UNLINKED",
      blocker.identifier,
    );
    announceChange(plane, blocker);
  });
