import type { WorkDelegation } from "@corvane/client-sdk/workItems/delegations.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { recordTable, type StoredRecord } from "../../storage/records.ts";
import { COLLABORATION_AGGREGATE } from "../activity.ts";
import type { WorkItem } from "../services.ts";

/** Work is delegated when a child item goes to an agent, and when an item goes to a squad. */
interface DelegationFields extends Omit<
  WorkDelegation,
  "id" | "allowedActions" | "version" | "createdAt" | "updatedAt"
> {
  readonly squadId?: string | undefined;
  readonly squadName?: string | undefined;
}

export type Delegation = StoredRecord<DelegationFields>;

export const delegationTable = recordTable<DelegationFields>({
  name: "work_delegations",
  aggregateType: COLLABORATION_AGGREGATE,
  notFoundCode: "WORK_DELEGATION_NOT_FOUND",
  conflictCode: "WORK_DELEGATION_STATE_CONFLICT",
  event: ({ id, workItemId }) => ({ aggregateId: workItemId, payload: { workItemId, delegationId: id } }),
});

/** The part of the work whose latest execution this is. */
export const delegationOf = (
  plane: ControlPlane,
  { id: attemptId, ...scope }: Pick<ExecutionRecord, "id" | "tenantId" | "workspaceId">,
): Delegation | undefined => delegationTable.list(plane, scope, { where: { attemptId } }, 1)[0];

/** What the worker does there as one of a squad, or in a subtask. */
export function partOf(
  plane: ControlPlane,
  { id, parentId = id, tenantId, workspaceId }: WorkItem,
  delegateId: string,
): Delegation | undefined {
  const where = { workItemId: [id, parentId], delegateId };
  return delegationTable
    .list(plane, { tenantId, workspaceId }, { where, descending: true })
    .find(({ workItemId, childWorkItemId = workItemId }) => childWorkItemId === id);
}

/**
 * What a comment has the worker go on with: a part that had failed, also after an answer there, which may have been no
 * more than "Which prices do you mean?".
 */
export function partToGoOnWith(
  plane: ControlPlane,
  item: WorkItem,
  delegateId: string,
): Delegation | undefined {
  const part = partOf(plane, item, delegateId);
  const isAnswered = () =>
    part?.status === "SUBMITTED" &&
    plane.service(executionQueue).find(part.attemptId)?.source.type === "WORK_ITEM_COMMENT";
  return part?.status === "FAILED" || isAnswered() ? part : undefined;
}
