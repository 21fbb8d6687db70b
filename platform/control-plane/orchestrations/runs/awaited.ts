/*
 * Finds out whose action a run is waiting for, by going from its waiting nodes to work items or
 * queued attempts, and from there into the live runs that it has called. The results of all levels
 * are merged without duplicates.
 */
import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment } from "../../storage/fragments.ts";
import { loadNodes, selectRuns, type StoredRun } from "./store.ts";

const askedWith = (plane: ControlPlane, workItemIds: readonly string[]): string[] =>
  allRows(
    plane,
    fragment`SELECT value FROM work_items, json_each(record, '$.awaitedActorIds')
      WHERE work_items.id IN (SELECT value FROM json_each(${JSON.stringify(workItemIds)}))`,
  ).map((row) => String(row["value"]));

/** The members who keep a run waiting, or one that it calls. */
export function awaitedMembers(plane: ControlPlane, run: StoredRun): string[] {
  const { id, startedBy, status } = run;
  // A paused run answers here, so neither its nodes nor the runs that it has called are looked at.
  if (status === "PAUSED") return [startedBy];
  // The first kind of wait that fits decides: held, then work items, then attempts.
  const asked = loadNodes(plane, id, fragment`record ->> 'status' = 'WAITING'`).flatMap(({ wait = {} }) => {
    const { attemptIds, workItemIds, isHeld } = wait;
    if (isHeld) return startedBy;
    if (isTextList(workItemIds)) return askedWith(plane, workItemIds);
    return isTextList(attemptIds)
      ? attemptIds.flatMap((attemptId) => plane.service(executionQueue).awaitedMembers(attemptId))
      : [];
  });
  const called = selectRuns(plane, fragment`parent_id = ${id} AND is_live = 1`);
  return [...new Set([...asked, ...called.flatMap((each) => awaitedMembers(plane, each))])];
}
