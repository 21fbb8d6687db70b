/*
 * Finds the workers on an item that have not begun since they were put there, and gives each a key
 * with which it can be started. The key is computed from the worker's id and the time in
 * `workersSince`, so nothing has to be stored for it. A client gets it from the list of unstarted
 * workers and sends it back, and the item is then searched for the worker whose key is the same.
 * Whether a worker has begun is read from the records of its kind: orchestration runs, a squad's
 * delegations or queued executions.
 */
import type { PendingStart } from "@corvane/client-sdk/quickCreate/records.ts";
import { isInactiveWorkStatus, type WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { executionQueue } from "../../executions/services.ts";
import { unlessRefused, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { orchestrationRunsOfSource } from "../../orchestrations/services.ts";
import { requireChangeable } from "../requests.ts";
import { delegationTable } from "../runs/delegationStore.ts";
import { REQUEST_DELETED } from "../runs/status.ts";
import type { WorkItem } from "../services.ts";
import { workersOn } from "../workers.ts";
import { requireAssignable } from "../writes.ts";

/** Names one start of the worker, so that a request for it which is repeated starts nothing more. */
const startKey = ({ workersSince }: WorkItem, { id }: WorkActor) => `start:${id}:${workersSince?.[id] ?? ""}`;

/**
 * The keys are computed anew from the item as it is now. If the worker's time has changed since,
 * the old key matches nobody and the result is undefined.
 */
export const workerToStart = (item: WorkItem, key: string): WorkActor | undefined =>
  workersOn(item).find((worker) => startKey(item, worker) === key);

/** Since it was put there, or since the item was opened again. */
export function hasBegun(plane: ControlPlane, item: WorkItem, { type, id }: WorkActor): boolean {
  const { workspaceId, id: workItemId, workersSince } = item;
  // Times are compared as strings, which works as long as they share one format that sorts by
  // time. Without a recorded time `since` is empty, and as every string is at least that, any
  // earlier run counts.
  const since = workersSince?.[id] ?? "";
  if (type === "ORCHESTRATION")
    return plane
      .service(orchestrationRunsOfSource)(item, workItemId)
      .some(({ orchestrationId, startedAt = "" }) => orchestrationId === id && startedAt >= since);
  const queue = plane.service(executionQueue);
  // A delegation is dated by its attempt in the queue. If the attempt is gone, its time is empty
  // and counts only where `since` is empty too.
  if (type === "SQUAD")
    return delegationTable
      .list(plane, item, { where: { workItemId, squadId: id } })
      .some(({ attemptId }) => (queue.find(attemptId)?.createdAt ?? "") >= since);
  // An execution that was cancelled because its request was deleted does not count, so the worker
  // can be started again.
  return queue
    .list({ workspaceId, workItemId, workerId: id })
    .some(({ createdAt, cancelReason }) => createdAt >= since && cancelReason !== REQUEST_DELETED);
}

/** Those that the caller can start, each alone. */
export function unstartedWorkers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
): PendingStart[] {
  if (isInactiveWorkStatus(item.status) || caller.role === "VIEWER") return [];
  // A refusal gives an empty list instead of an error, because this list is part of a description
  // that people who can't change the item may read as well.
  if (!unlessRefused(() => requireChangeable(caller, item))) return [];
  return workersOn(item)
    .filter((worker) => !hasBegun(plane, item, worker))
    .flatMap((worker) => {
      // A worker that the caller may not assign is left out, and the others stay in the list.
      const found = unlessRefused(() => requireAssignable(plane, caller, worker));
      if (!found) return [];
      const { type, id, name = "" } = found;
      return [
        {
          creationKey: startKey(item, worker),
          assignee: { type, id },
          assigneeName: name,
          conversationExecution: false,
          canFinalize: true,
        },
      ];
    });
}
