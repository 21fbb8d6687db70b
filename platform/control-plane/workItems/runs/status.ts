import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { WorkItemStatus } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { executionQueue, PREDECESSOR_UNSUCCESSFUL } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import type { NamedActor } from "../presenter.ts";
import type { WorkItem } from "../services.ts";
import { followExecution, unfinishedExecutions } from "../writes.ts";
import { delegationOf } from "./delegationStore.ts";

export const workerOf = ({ workerKind, workerId, workerName }: ExecutionRecord): NamedActor => ({
  type: workerKind,
  id: workerId,
  name: workerName,
});

/** Why an execution was cancelled whose comment is gone. */
export const REQUEST_DELETED = "WORK_COMMENT_DELETED";

/** Also whoever should have gone on from somebody else's part, which has failed. */
const hasFailed = ({ state, cancelReason }: ExecutionRecord): boolean =>
  isOneOf(state, ["FAILED", "EXPIRED"]) || cancelReason === PREDECESSOR_UNSUCCESSFUL;

/** When the worker was first asked for this part of the work: it may have failed since, or been sent back. */
function firstAskedAt(
  executions: readonly ExecutionRecord[],
  { id, source, retryOf, workerId, createdAt }: ExecutionRecord,
): string {
  const older = executions.slice(executions.findIndex((each) => each.id === id) + 1);
  const previous = older.find((each) => each.workerId === workerId);
  const isSamePart = (other: ExecutionRecord) =>
    source.type === "WORK_ITEM_COMMENT"
      ? other === previous && hasFailed(other)
      : source.type === "WORK_DELEGATION" && other.source.id === source.id;
  const earlier = older.findLast((other) => other.id === retryOf || isSamePart(other));
  return earlier ? firstAskedAt(older, earlier) : createdAt;
}

/** What becomes of the item now that nobody works on it. A part that somebody has given up counts for nothing. */
function conclusion(plane: ControlPlane, item: WorkItem, execution: ExecutionRecord): WorkItemStatus {
  const { id: workItemId, workspaceId, assignees } = item;
  const executions = plane.service(executionQueue).list({ workspaceId, workItemId });
  if (execution.cancelReason === REQUEST_DELETED) {
    // What had been brought before still stands.
    const before = executions.find(
      (each) => each.cancelReason !== REQUEST_DELETED && isAssigned(plane, item, each),
    );
    return before ? conclusion(plane, item, before) : "TODO";
  }
  const askedAt = firstAskedAt(executions, execution);
  const latest = new Map(executions.toReversed().map((each) => [each.workerId, each]));
  const isWanted = (other: ExecutionRecord) => {
    const part = delegationOf(plane, other);
    return part ? part.status !== "CANCELLED" : assignees.some(({ id }) => id === other.workerId);
  };
  const others = [...latest.values()].filter(
    (other) =>
      other.workerId !== execution.workerId && (other.finishedAt ?? "") >= askedAt && isWanted(other),
  );
  const isGivenUp = delegationOf(plane, execution)?.status === "CANCELLED";
  const isDone = isGivenUp
    ? others.some(({ state }) => state === "SUCCEEDED")
    : execution.state === "SUCCEEDED";
  if (isDone) return others.some(hasFailed) ? "BLOCKED" : "IN_REVIEW";
  return execution.state === "CANCELLED" ? "TODO" : "BLOCKED";
}

/** An agent that was only asked something in a comment leaves the status alone. */
const isAssigned = (plane: ControlPlane, item: WorkItem, execution: ExecutionRecord): boolean =>
  execution.source.type !== "WORK_ITEM_COMMENT" ||
  item.assignees.some(({ id }) => id === execution.workerId) ||
  delegationOf(plane, execution) !== undefined;

const isAtRest = (plane: ControlPlane, item: WorkItem): boolean =>
  !unfinishedExecutions(plane, item).some((each) => isAssigned(plane, item, each));

export function followStatus(plane: ControlPlane, item: WorkItem, execution: ExecutionRecord): void {
  const { state, requesterId } = execution;
  const follow = (status: WorkItemStatus) =>
    followExecution(plane, item, workerOf(execution), status, requesterId);
  if (!isAssigned(plane, item, execution)) return;
  if (state === "RUNNING" && isOneOf(item.status, ["TODO", "IN_REVIEW", "BLOCKED"])) {
    follow("IN_PROGRESS");
  } else if (isTerminalExecutionState(state) && item.status === "IN_PROGRESS" && isAtRest(plane, item)) {
    follow(conclusion(plane, item, execution));
  }
}

/** The others may have ended long ago, and only the part that is given up now has kept the item from its end. */
export function followGivenUpPart(
  plane: ControlPlane,
  item: WorkItem,
  execution: ExecutionRecord,
  by: NamedActor,
): void {
  if (
    item.status === "BLOCKED" &&
    isAtRest(plane, item) &&
    conclusion(plane, item, execution) === "IN_REVIEW"
  )
    followExecution(plane, item, by, "IN_REVIEW", execution.requesterId);
}
