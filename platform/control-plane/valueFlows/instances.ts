/*
 * Takes an instance of a published flow from its launch through the operations of each stage to
 * completion. Every change runs in one transaction, so the instance, its history and its audit
 * record are stored together or not at all. The rules are checked inside the update callbacks,
 * against the latest record, with `current` supplying the stage and the operations already done. A
 * stage's required operations must be completed before `advance` lets the instance leave it.
 */
import type { JsonRecord } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { addEvent, addHistory, listHistory } from "./history.ts";
import { recordSamples } from "./metrics.ts";
import { instanceTable, publishedTable, type FlowInstance, type PublishedFlow } from "./store.ts";

/**
 * An instance has no name of its own, so the audit shows the flow's name beside the instance's id.
 */
const audit = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: "started" | "advanced" | "completed",
  { id }: FlowInstance,
  { name }: PublishedFlow,
) =>
  recordAudit(plane, caller, {
    action: `value-flow.${action}`,
    targetType: "value-flow-instance",
    targetId: id,
    targetDisplayName: name,
  });

export function launch(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  publishedId: string,
  inputs: JsonRecord,
): FlowInstance {
  return plane.transaction(() => {
    const flow = publishedTable.get(plane, caller, publishedId);
    const id = newId();
    requireAllowed(plane, caller, {
      capability: "value-flow.launch",
      resourceType: "value-flow",
      resourceId: publishedId,
    });
    const instance = instanceTable.create(
      plane,
      caller,
      "ValueFlowInstanceLaunched",
      {
        publishedId,
        ownerActorId: caller.actorId,
        status: "ACTIVE",
        currentStageIndex: 0,
        inputs,
        completedAt: null,
      },
      id,
    );
    addEvent(plane, instance, { type: "LAUNCHED", stageIndex: 0, payload: {} });
    recordSamples(plane, flow, inputs);
    audit(plane, caller, "started", instance, flow);
    return instance;
  });
}

/** People follow only what they have started themselves. */
export function requireInstance(plane: ControlPlane, caller: WorkspaceCaller, id: string): FlowInstance {
  const instance = instanceTable.get(plane, caller, id);
  // The same code as `instanceTable` has for a missing record, so someone else's instance looks
  // like one that does not exist.
  if (instance.ownerActorId !== caller.actorId) throw new ApiError(404, "VALUE_FLOW_INSTANCE_NOT_FOUND");
  return instance;
}

/** The instance with its flow and current stage, for a change of it. */
function current(plane: ControlPlane, caller: WorkspaceCaller, instance: FlowInstance) {
  if (instance.status === "COMPLETED") throw new ApiError(409, "VALUE_FLOW_INSTANCE_COMPLETED");
  const flow = publishedTable.get(plane, caller, instance.publishedId);
  const stage = flow.stages[instance.currentStageIndex];
  if (!stage) throw new ApiError(409, "VALUE_FLOW_INSTANCE_COMPLETED");
  // Holds the operations done in all stages so far, not just the current one; callers narrow by
  // `stageId`.
  const completed = new Set(listHistory(plane, instance, "OPERATION").map(({ operationId }) => operationId));
  return { flow, stage, completed };
}

/** Completes the current stage, once everything that it requires is there. */
export function advance(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, tag }: { readonly id: string; readonly tag: string },
  evidence: Readonly<Record<string, string>>,
): FlowInstance {
  return plane.transaction(() => {
    // Checks the owner, and keeps the stage index from before the update, which the steps after it
    // need.
    const before = requireInstance(plane, caller, id);
    // Taken once, so that the evidence of the last stage and the instance's `completedAt` carry
    // the same time.
    const now = new Date(plane.now()).toISOString();
    const instance = instanceTable.update(
      plane,
      caller,
      { id, tag, eventType: "ValueFlowInstanceAdvanced" },
      (latest) => {
        const { flow, stage, completed } = current(plane, caller, latest);
        // Optional operations may stay open; only required ones of this stage hold it back.
        const isOpen = flow.operations.some(
          (operation) => operation.stageId === stage.id && operation.required && !completed.has(operation.id),
        );
        if (isOpen) throw new ApiError(409, "VALUE_FLOW_OPERATIONS_INCOMPLETE");
        // One text that is not empty is enough, whatever its key: `{ a: "", b: "signed" }` passes,
        // `{}` and `{ a: "" }` do not.
        if (stage.completionEvidenceRequired && !Object.values(evidence).some((text) => text !== "")) {
          throw new ApiError(422, "VALUE_FLOW_EVIDENCE_REQUIRED");
        }
        // With three stages the index goes from 0 to 1 to 2; the next call sets COMPLETED and
        // leaves it at 2, so it points to an existing stage even at the end.
        return latest.currentStageIndex === flow.stages.length - 1
          ? { status: "COMPLETED", completedAt: now }
          : { currentStageIndex: latest.currentStageIndex + 1 };
      },
    );
    // Must be given `before`, which is still active in the stage just completed. The updated
    // instance would yield the next stage, or throw after the last one.
    const { flow, stage } = current(plane, caller, before);
    const { actorId } = caller;
    const stageIndex = before.currentStageIndex;
    // Evidence is kept whenever some is sent, even for a stage that does not require it.
    if (Object.keys(evidence).length > 0) {
      addHistory(plane, instance, "EVIDENCE", { stageId: stage.id, actorId, evidence, submittedAt: now });
      recordSamples(plane, flow, evidence);
    }
    const isCompleted = instance.status === "COMPLETED";
    // Finishing the last stage adds two events with the same `stageIndex`, STAGE_COMPLETED first,
    // so their sequence follows that order.
    addEvent(plane, instance, { type: "STAGE_COMPLETED", stageIndex, payload: { actorId } });
    if (isCompleted) addEvent(plane, instance, { type: "COMPLETED", stageIndex, payload: { actorId } });
    audit(plane, caller, isCompleted ? "completed" : "advanced", instance, flow);
    return instance;
  });
}

export function completeOperation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, tag }: { readonly id: string; readonly tag: string },
  operationId: string,
  note: string,
): void {
  plane.transaction(() => {
    // Called only for its check of the owner, which the update below does not repeat.
    requireInstance(plane, caller, id);
    // No field of the instance changes. The update runs the checks on the latest record and
    // supplies the `version` and `updatedAt` that the history entry takes over.
    const instance = instanceTable.update(
      plane,
      caller,
      { id, tag, eventType: "ValueFlowOperationCompleted" },
      (latest) => {
        const { flow, stage, completed } = current(plane, caller, latest);
        const operation = flow.operations.find((each) => each.id === operationId);
        // An unknown id finds no operation, so its `stageId` is undefined and it is refused just
        // like an operation of another stage.
        if (operation?.stageId !== stage.id) throw new ApiError(409, "VALUE_FLOW_OPERATION_UNAVAILABLE");
        // Keeps the log to one OPERATION entry for each operation of an instance.
        if (completed.has(operationId)) throw new ApiError(409, "VALUE_FLOW_OPERATION_COMPLETED");
        return {};
      },
    );
    const { actorId } = caller;
    addHistory(plane, instance, "OPERATION", {
      operationId,
      actorId,
      note,
      instanceVersion: instance.version,
      completedAt: instance.updatedAt,
    });
    const stageIndex = instance.currentStageIndex;
    addEvent(plane, instance, {
      type: "OPERATION_COMPLETED",
      stageIndex,
      payload: { actorId, operationId },
    });
  });
}
