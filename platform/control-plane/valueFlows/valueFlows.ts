/*
 * Answers the client's operations on value flows and lists the migrations for their tables. A
 * definition starts as a draft, can be edited until it is published, and is then copied into a
 * published flow from which instances are launched. Definitions are handled here directly, while
 * changes to instances go through instances.ts and the dashboard through metrics.ts. Writes to
 * definitions check the status inside the update callback and share a transaction with their audit
 * record.
 */
import { valueFlowOperations } from "@corvane/client-sdk/controlPlane/operations/valueFlows.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { createHistory, listHistory } from "./history.ts";
import { advance, completeOperation, launch, requireInstance } from "./instances.ts";
import { createSamples, dailyMetrics } from "./metrics.ts";
import {
  definitionTable,
  instanceTable,
  publishedTable,
  type FlowInstance,
  type PublishedFlow,
} from "./store.ts";

/** Clients refuse a longer list whole. */
const MAX_LISTED = 2000;

/**
 * A published flow does not change, so its version and update time are left out and its creation
 * is the moment of publishing.
 */
const toPublished = ({ version: _version, updatedAt: _updatedAt, createdAt, ...flow }: PublishedFlow) => ({
  ...flow,
  publishedAt: createdAt,
});

const toInstance = ({ createdAt, ...instance }: FlowInstance) => ({ ...instance, startedAt: createdAt });

const ownInstances = (plane: ControlPlane, caller: WorkspaceCaller) =>
  instanceTable.list(
    plane,
    caller,
    { where: { ownerActorId: caller.actorId }, orderBy: "updatedAt", descending: true },
    MAX_LISTED,
  );

/** The newest flows, and whichever the caller's instances follow. */
function listPublished(plane: ControlPlane, caller: WorkspaceCaller): PublishedFlow[] {
  // Several instances can follow one flow, so the ids are made distinct. With two instances of
  // flow A and one of B this is [A, B], which leaves room for 1998 others. It cannot exceed
  // `MAX_LISTED`, since `ownInstances` stops there, so the limit below never goes under 0.
  const followed = [...new Set(ownInstances(plane, caller).map(({ publishedId }) => publishedId))];
  // Leaves out the followed flows, which would otherwise be listed twice. The ids travel as one
  // JSON text, however many there are; an empty list excludes nothing.
  const others = publishedTable.list(
    plane,
    caller,
    {
      filter: fragment`${field("id")} NOT IN (SELECT value FROM json_each(${JSON.stringify(followed)}))`,
      descending: true,
    },
    MAX_LISTED - followed.length,
  );
  // Followed flows come first whatever their age, so the whole list is not in order of time.
  return [...publishedTable.list(plane, caller, { where: { id: followed } }), ...others];
}

function audit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: "created" | "updated" | "published",
  { id, name }: { readonly id: string; readonly name: string },
): void {
  recordAudit(plane, caller, {
    action: `value-flow.${action}`,
    targetType: "value-flow",
    targetId: id,
    targetDisplayName: name,
  });
}

/**
 * Stands for both editing and publishing, so a definition cannot be published twice. Call it in
 * the update callback, where it sees the latest status and not one read earlier.
 */
function requireDraft({ status }: { readonly status: string }): void {
  if (status !== "DRAFT") throw new ApiError(409, "VALUE_FLOW_PUBLISHED_IMMUTABLE");
}

/**
 * The index on instances needs their table, so its migration stands after the one that creates it.
 */
export const valueFlows = controlPlaneModule({
  name: "value flows",
  operations: valueFlowOperations,
  migrations: {
    "create-value-flows": definitionTable.createTable(),
    "create-published-value-flows": publishedTable.createTable(),
    "create-value-flow-instances": instanceTable.createTable(),
    "index-value-flow-instances": instanceTable.createIndex("ownerActorId"),
    "create-value-flow-history": createHistory,
    "create-value-flow-samples": createSamples,
  },
  handlers: (plane) => ({
    listValueFlowsV1: (caller) =>
      definitionTable.list(plane, caller, { orderBy: "updatedAt", descending: true }, MAX_LISTED),

    listPublishedValueFlowsV1: (caller) => listPublished(plane, caller).map(toPublished),

    listMyValueFlowInstancesV1: (caller) => ownInstances(plane, caller).map(toInstance),

    getValueFlowV1: (caller, _tenant, _workspace, id) => definitionTable.get(plane, caller, id),

    createValueFlowV1: (caller, _tenant, _workspace, basics) =>
      plane.transaction(() => {
        // The document starts empty, so at least one stage has to be added by an update before the
        // flow can be published.
        const created = definitionTable.create(plane, caller, "ValueFlowCreated", {
          ...basics,
          status: "DRAFT",
          stages: [],
          bindings: [],
          metrics: [],
          operations: [],
          createdBy: caller.actorId,
        });
        audit(plane, caller, "created", created);
        return created;
      }),

    updateValueFlowV1: (caller, _tenant, _workspace, id, tag, input) =>
      plane.transaction(() => {
        const write = { id, tag, eventType: "ValueFlowUpdated" };
        const updated = definitionTable.update(plane, caller, write, (current) => {
          requireDraft(current);
          return input;
        });
        audit(plane, caller, "updated", updated);
        return updated;
      }),

    publishValueFlowV1: (caller, _tenant, _workspace, id, tag) =>
      plane.transaction(() => {
        const write = { id, tag, eventType: "ValueFlowPublished" };
        const definition = definitionTable.update(plane, caller, write, (current) => {
          requireDraft(current);
          if (current.stages.length === 0) throw new ApiError(422, "VALUE_FLOW_STAGES_REQUIRED");
          return { status: "PUBLISHED" };
        });
        // Comes after the update but in the same transaction, so a refusal thrown here also undoes
        // the change to PUBLISHED.
        requireAllowed(plane, caller, {
          capability: "value-flow.publish",
          resourceType: "value-flow",
          resourceId: id,
        });
        const { name, timeZone, stages, bindings, metrics, operations } = definition;
        // Copies the content, so that instances read their stages, operations and metrics from
        // here and not from the definition. The update above has already raised the version, hence
        // the subtraction: a draft at version 4 is at 5 by now, and 4 is recorded.
        const published = publishedTable.create(plane, caller, "ValueFlowPublished", {
          definitionId: id,
          definitionVersion: definition.version - 1,
          name,
          timeZone,
          stages,
          bindings,
          metrics,
          operations,
        });
        // Given the definition and not the copy, so that all audit records of a flow's creation,
        // updates and publishing share one target id.
        audit(plane, caller, "published", definition);
        return toPublished(published);
      }),

    launchValueFlowInstanceV1: (caller, _tenant, _workspace, publishedId, { inputs }) =>
      toInstance(launch(plane, caller, publishedId, inputs.values)),

    getValueFlowInstanceV1: (caller, _tenant, _workspace, id) => {
      // Has to come before the history is read, because `listHistory` does not check whose
      // instance it is.
      const instance = requireInstance(plane, caller, id);
      return {
        ...toInstance(instance),
        events: listHistory(plane, instance, "EVENT"),
        operationLog: listHistory(plane, instance, "OPERATION"),
        completionEvidence: listHistory(plane, instance, "EVIDENCE"),
      };
    },

    advanceValueFlowInstanceV1: (caller, _tenant, _workspace, id, tag, { evidence }) =>
      toInstance(advance(plane, caller, { id, tag }, evidence.values)),

    // Answers with nothing; the new entry shows up in the `operationLog` and `events` of
    // `getValueFlowInstanceV1`.
    completeValueFlowOperationV1: (caller, _tenant, _workspace, id, operationId, tag, { note }) =>
      completeOperation(plane, caller, { id, tag }, operationId, note),

    // Fetching the flow first ties the request to the caller, as `dailyMetrics` selects by flow id
    // alone. It also supplies the aggregation of each metric. The samples carry no instance id, so
    // the figures cover everyone's instances of the flow.
    getValueFlowDashboardV1: (caller, _tenant, _workspace, publishedId) =>
      dailyMetrics(plane, publishedTable.get(plane, caller, publishedId)),
  }),
});
