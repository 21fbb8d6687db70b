/*
 * Keeps the record of work that an item hands to agents, and answers the calls that list, accept,
 * cancel and rework it. A delegation changes from two sides: followDelegation moves it when its
 * execution does, and act when a member decides on it. Both write through delegationTable, where
 * attemptId ties the row to its current execution. Callers see the status that statusOf derives
 * from the row and its task, so a shown status can differ from the stored one. Accepting and
 * cancelling end with closeChild, in the same transaction, since that reads the statuses just
 * written.
 */
import { workDelegationOperations } from "@corvane/client-sdk/controlPlane/operations/workCollaboration.ts";
import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { parseDelegationArtifacts } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import type { WorkDelegation } from "@corvane/client-sdk/workItems/delegations.ts";
import { readableAnswer } from "../../executions/omissions.ts";
import { executionQueue } from "../../executions/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { parsePageSize } from "../../storage/paging.ts";
import { field, type RecordChange } from "../../storage/records.ts";
import { addEntry, callerActor } from "../activity.ts";
import { isOfVisibleSubtask } from "../relatives.ts";
import type { WorkItem } from "../services.ts";
import { loadItem, requireItem, requireWritable } from "../store.ts";
import { requireSquad, updateItem } from "../writes.ts";
import { delegationOf, delegationTable, partOf, partToGoOnWith, type Delegation } from "./delegationStore.ts";
import { resultOfRun } from "./results.ts";
import { enqueueWork, sandboxRuntimeFor, squadBriefing } from "./start.ts";
import { followGivenUpPart, REQUEST_DELETED } from "./status.ts";

/** The comment with the result has all of it. */
const MAX_SHOWN_RESULT = 20_000;

type Action = WorkDelegation["allowedActions"][number];

/**
 * An empty list also marks a status as settled: closeChild takes a part for open as long as its
 * stored status has an action here. An action added to ACCEPTED or CANCELLED would therefore keep
 * child items from ending.
 */
const ACTIONS: Readonly<Record<Delegation["status"], readonly Action[]>> = {
  RUNNING: ["CANCEL"],
  SUBMITTED: ["ACCEPT", "REWORK", "CANCEL"],
  FAILED: ["REWORK", "CANCEL"],
  ACCEPTED: [],
  CANCELLED: [],
};

/**
 * act looks up the activity entry here by action, so a new action needs a key in this table as
 * well as a place in ACTIONS.
 */
const EVENTS = {
  ACCEPT: "DELEGATION_ACCEPTED",
  CANCEL: "DELEGATION_CANCELLED",
  REWORK: "DELEGATION_REWORK_REQUESTED",
} as const;

/** What nobody has decided on ends with the task in which it was done: a result is accepted then, a failure given up. */
function statusOf(
  plane: ControlPlane,
  { status, workItemId, childWorkItemId = workItemId }: Delegation,
): Delegation["status"] {
  if (status !== "SUBMITTED" && status !== "FAILED") return status;
  // The task is the child item where there is one, else the item itself, by the default in the
  // parameters. If it can't be loaded, the stored status stands.
  const task = loadItem(plane, childWorkItemId)?.status;
  if (task !== "DONE" && task !== "CANCELLED") return status;
  // In a DONE task SUBMITTED shows as ACCEPTED and FAILED as CANCELLED; in a CANCELLED task both
  // show as CANCELLED. Nothing is written, so reopening the task brings the stored status back.
  return task === "DONE" && status === "SUBMITTED" ? "ACCEPTED" : "CANCELLED";
}

/**
 * The derived status replaces the stored one and also decides the actions, so a client is offered
 * what act would accept for that status. Viewers still see the status, but no actions.
 */
function toResponse(plane: ControlPlane, { role }: WorkspaceCaller, delegation: Delegation): WorkDelegation {
  const status = statusOf(plane, delegation);
  return { ...delegation, status, allowedActions: role === "VIEWER" ? [] : [...ACTIONS[status]] };
}

/** What a new execution goes on with: a failed part that is tried again, or whose agent a comment addresses. */
function resumedPart(
  plane: ControlPlane,
  item: WorkItem,
  { tenantId, workspaceId, source, retryOf, workerId }: ExecutionRecord,
): Delegation | undefined {
  if (retryOf !== null) {
    // The new execution is not on any row yet, so the lookup uses the id of the one it retries. A
    // part that is no longer FAILED, such as a cancelled one, is not revived by a retry.
    const part = delegationOf(plane, { tenantId, workspaceId, id: retryOf });
    return part?.status === "FAILED" ? part : undefined;
  }
  return source.type === "WORK_ITEM_COMMENT" ? partToGoOnWith(plane, item, workerId) : undefined;
}

/** A part that was brought, whose worker has now answered a comment. */
function answeredPart(
  plane: ControlPlane,
  item: WorkItem,
  { source, state, workerId }: ExecutionRecord,
): Delegation | undefined {
  // A comment's run that fails or is cancelled leaves a submitted part as it was.
  if (source.type !== "WORK_ITEM_COMMENT" || state !== "SUCCEEDED") return undefined;
  const part = partOf(plane, item, workerId);
  return part?.status === "SUBMITTED" ? part : undefined;
}

/** A delegation follows its latest execution, and a new one that goes on after a failure. */
export function followDelegation(
  plane: ControlPlane,
  item: WorkItem,
  execution: ExecutionRecord,
  isNew: boolean,
): void {
  const { id: attemptId, state, failureSafeMessage, cancelReason } = execution;
  // The row learns the id of a new execution further down, so a new one is matched by what it
  // continues, and a known one by its own identity.
  const followed = isNew ? resumedPart(plane, item, execution) : delegationOf(plane, execution);
  const answered = followed ? undefined : answeredPart(plane, item, execution);
  const delegation = followed ?? answered;
  if (!delegation) return;
  const change = (fields: RecordChange<Delegation>) =>
    void delegationTable.update(
      plane,
      execution,
      { id: delegation.id, tag: null, eventType: "DELEGATION_UPDATED" },
      fields,
    );
  // Why it had failed is no result.
  const isFailed = delegation.status === "FAILED";
  // From here on attemptId names the new execution, through which its later states find the row. A
  // failed part had its failure message in resultSummary, so that is emptied; any other part keeps
  // its result, to which the next answer is added.
  if (isNew)
    return change({
      status: "RUNNING",
      attemptId,
      ...(isFailed && { resultSummary: "", delivery: "" }),
    });
  // Intermediate states change nothing, and a part that was accepted or cancelled meanwhile is not
  // reopened when its execution ends. An answered part is SUBMITTED rather than RUNNING, hence the
  // exception.
  if ((!answered && delegation.status !== "RUNNING") || !isTerminalExecutionState(state)) return;
  // What had been brought before still stands.
  if (cancelReason === REQUEST_DELETED && delegation.resultSummary) return change({ status: "SUBMITTED" });
  // The message takes the place of the result, which is why a new attempt clears the field.
  if (state !== "SUCCEEDED") return change({ status: "FAILED", resultSummary: failureSafeMessage ?? "" });
  const queue = plane.service(executionQueue);
  const result = resultOfRun(plane, item, execution);
  const names = new Set(result.files.map(({ fileName }) => fileName));
  // An answer may hold a new version, or no more than "You're welcome", so it stands below what was brought before.
  const before = execution.source.type === "WORK_ITEM_COMMENT" ? delegation : undefined;
  // The file name decides what is a new version: if a.txt and b.txt were there and the run brings
  // b.txt, the old a.txt stays and the new b.txt follows it. A run that no comment started has no
  // "before", so its files replace the whole delivery.
  const kept = parseDelegationArtifacts(before?.delivery ?? "").filter(
    ({ fileName }) => !names.has(fileName),
  );
  const files = [...kept, ...result.files].map(({ id, fileName }) => ({ fileId: id, fileName }));
  // The limit applies to this answer by itself, before it is joined to the earlier ones.
  const answer = readableAnswer(result.response, result.omissions, queue.localeOf(attemptId), {
    maximum: MAX_SHOWN_RESULT,
  });
  // "Draft" followed by "You're welcome" is stored as both, with a rule between them. The next
  // answer reads the delivery back through parseDelegationArtifacts, so the two formats must
  // agree.
  change({
    status: "SUBMITTED",
    resultSummary: before?.resultSummary ? `${before.resultSummary}\n\n---\n\n${answer}` : answer,
    delivery: JSON.stringify({ deliveryProtocol: "WORK_DELEGATION_ARTIFACTS_V1", files }),
  });
}

/** `change` gets the item in which the work is done. */
function act(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  expectedVersion: number,
  action: Action,
  change: (delegation: Delegation, workedOn: WorkItem) => RecordChange<Delegation>,
): WorkDelegation {
  // The check, the new status and the activity entry take effect together or not at all.
  return plane.transaction(() => {
    const delegation = delegationTable.get(plane, caller, id);
    const { workItemId, childWorkItemId, delegateName } = delegation;
    const item = requireWritable(plane, caller, workItemId);
    // Judged by the derived status: a part stored as SUBMITTED whose task is DONE counts as
    // ACCEPTED and can't be sent back for rework.
    if (!ACTIONS[statusOf(plane, delegation)].includes(action))
      throw new ApiError(409, "WORK_DELEGATION_STATE_CONFLICT");
    // With a child item the caller must be able to write to both, as the decision is logged on the
    // parent while the work happens in the child.
    const workedOn = childWorkItemId ? requireWritable(plane, caller, childWorkItemId) : item;
    // The version that the caller has seen, as a quoted tag: 3 becomes "3".
    const write = { id, tag: `"${expectedVersion}"`, eventType: "DELEGATION_UPDATED" };
    const updated = delegationTable.update(plane, caller, write, (current) => change(current, workedOn));
    addEntry(plane, item, callerActor(plane, caller), EVENTS[action], delegateName);
    return toResponse(plane, caller, updated);
  });
}

/** A child item ends with the last of its delegations. */
function closeChild(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { workItemId, childWorkItemId }: WorkDelegation,
): void {
  // Without a child the work was done in the item itself, which one decided part must not end.
  if (!childWorkItemId) return;
  const statuses = delegationTable
    .list(plane, caller, { where: { workItemId, childWorkItemId } })
    .map(({ status }) => status);
  // Running, submitted and failed parts all hold the child open, since somebody can still act on
  // them.
  if (statuses.some((status) => ACTIONS[status].length > 0)) return;
  // One accepted part is enough: ACCEPTED with CANCELLED gives DONE, and CANCELLED alone gives
  // CANCELLED.
  updateItem(plane, caller, requireItem(plane, caller, childWorkItemId), {
    status: statuses.includes("ACCEPTED") ? "DONE" : "CANCELLED",
  });
}

export const workDelegations = controlPlaneModule({
  name: "work-delegations",
  dependsOn: ["work-items"],
  operations: workDelegationOperations,
  migrations: {
    "create-work-delegations": delegationTable.createTable(),
    "index-work-delegations": delegationTable.createIndex("workItemId"),
    "index-work-delegation-attempts": delegationTable.createIndex("attemptId"),
  },
  handlers: (plane) => {
    const isShown = (caller: WorkspaceCaller) => isOfVisibleSubtask(caller, field("childWorkItemId"));
    const ofItem = (caller: WorkspaceCaller, id: string) => ({
      where: { workItemId: requireItem(plane, caller, id).id },
      filter: isShown(caller),
      descending: true,
    });
    return {
      listWorkItemDelegationsV1: (caller, _tenantId, _workspaceId, id, limit) =>
        delegationTable
          .list(plane, caller, ofItem(caller, id), parsePageSize(limit))
          .map((each) => toResponse(plane, caller, each)),

      pageWorkItemDelegationsV1: (caller, _tenantId, _workspaceId, id, page, pageSize) => {
        const found = delegationTable.pageByNumber(plane, caller, { page, pageSize }, ofItem(caller, id));
        return { ...found, items: found.items.map((each) => toResponse(plane, caller, each)) };
      },

      getDelegationPlanV1: (caller, _tenantId, _workspaceId, planId) => {
        const delegations = delegationTable.list(plane, caller, {
          where: { planId },
          filter: isShown(caller),
        });
        // A plan is pieced together from its delegations, so one whose parts are all hidden from
        // the caller gets the same answer as one that doesn't exist.
        if (!delegations[0]) throw new ApiError(404, "WORK_DELEGATION_PLAN_NOT_FOUND");
        const { workItemId, squadName = "", createdAt } = delegations[0];
        // Called for its check alone: who may not see the item must not see its plan.
        requireItem(plane, caller, workItemId);
        return {
          id: planId,
          workItemId,
          squadName,
          createdAt,
          delegations: delegations.map((each) => toResponse(plane, caller, each)),
        };
      },

      acceptDelegationV1: (caller, _tenantId, _workspaceId, id, { expectedVersion, reason }) =>
        plane.transaction(() => {
          const accepted = act(plane, caller, id, expectedVersion, "ACCEPT", () => ({
            status: "ACCEPTED",
            reason,
          }));
          closeChild(plane, caller, accepted);
          return accepted;
        }),

      cancelDelegationV1: (caller, _tenantId, _workspaceId, id, { expectedVersion, reason }) =>
        plane.transaction(() => {
          const cancelled = act(plane, caller, id, expectedVersion, "CANCEL", () => ({
            status: "CANCELLED",
            reason,
          }));
          // The row is already CANCELLED here, so followDelegation ignores the end of this
          // execution. In the reverse order it could still find the part RUNNING and mark it
          // FAILED.
          const execution = plane.service(executionQueue).cancel(cancelled.attemptId, reason);
          // A part with a child item is left to closeChild; without one, the item itself has to
          // follow.
          if (!cancelled.childWorkItemId) {
            const item = requireItem(plane, caller, cancelled.workItemId);
            followGivenUpPart(plane, item, execution, callerActor(plane, caller));
          }
          closeChild(plane, caller, cancelled);
          return cancelled;
        }),

      // The request names no desktop, so the work goes to the caller's default runtime.
      reworkDelegationV1: (
        caller,
        _tenantId,
        _workspaceId,
        id,
        { expectedVersion, instruction, idempotencyKey: key },
      ) =>
        idempotent(
          plane,
          {
            actorId: caller.actorId,
            operation: "reworkDelegationV1",
            key,
            input: [id, expectedVersion, instruction],
          },
          () => ({
            delegation: act(
              plane,
              caller,
              id,
              expectedVersion,
              "REWORK",
              ({ delegateId, squadId, task, reworkCount }, item) => {
                const squad = squadId ? requireSquad(plane, caller, squadId) : undefined;
                const briefing = squad && squadBriefing(squad, task);
                const worker = { id: delegateId, viaSquad: squadId !== undefined };
                // followDelegation passes over a new execution with this source unless it is a
                // retry, so the attemptId returned below is what links the two.
                const execution = enqueueWork(
                  plane,
                  caller,
                  item,
                  worker,
                  { type: "WORK_DELEGATION", id },
                  { instruction, briefing, runtimeId: sandboxRuntimeFor(item) },
                );
                return {
                  status: "RUNNING",
                  attemptId: execution.id,
                  reason: instruction,
                  reworkCount: reworkCount + 1,
                };
              },
            ),
          }),
        ),
    };
  },
});
