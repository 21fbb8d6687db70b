import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment } from "../../storage/fragments.ts";
import { loadNodes, selectRuns, type StoredRun } from "./store.ts";

const openTasksOf = (plane: ControlPlane, workItemIds: readonly string[]): string[] =>
  allRows(
    plane,
    fragment`SELECT actor_id FROM work_items JOIN work_assignees ON work_item_id = id
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(workItemIds)})) AND type = 'MEMBER' AND status NOT IN ('DONE', 'CANCELLED')
        AND ifnull(record ->> '$.humanDecision.status', 'PENDING') = 'PENDING'`,
  ).map((row) => String(row["actor_id"]));

/** The members who keep a run waiting, or one that it calls. */
export function awaitedMembers(plane: ControlPlane, run: StoredRun): string[] {
  const { id, startedBy, status } = run;
  if (status === "PAUSED") return [startedBy];
  const asked = loadNodes(plane, id, fragment`record ->> 'status' = 'WAITING'`).flatMap(({ wait = {} }) => {
    const { attemptIds, workItemIds, isHeld } = wait;
    if (isHeld) return startedBy;
    if (isTextList(workItemIds)) return openTasksOf(plane, workItemIds);
    return isTextList(attemptIds)
      ? attemptIds.flatMap((attemptId) => plane.service(executionQueue).awaitedMembers(attemptId))
      : [];
  });
  const called = selectRuns(plane, fragment`parent_id = ${id} AND is_live = 1`);
  return [...new Set([...asked, ...called.flatMap((each) => awaitedMembers(plane, each))])];
}
