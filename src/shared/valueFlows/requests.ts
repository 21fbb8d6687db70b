/*
 * Declares the requests that take a value flow from draft to finished instance. A definition is
 * created from its basics, filled in by updates and published; an instance is then launched from
 * the published id, advanced with evidence, and its operations completed one by one. Updating,
 * publishing, advancing and completing an operation each take the expected version, so a caller
 * needs a current record before each of these steps.
 */
import type { JsonRecord } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import type {
  PublishedValueFlow,
  ValueFlowDefinition,
  ValueFlowInstance,
  ValueFlowMetricSnapshot,
} from "@corvane/client-sdk/valueFlows/records.ts";
import { VALUE_FLOW_AGGREGATIONS } from "@corvane/client-sdk/valueFlows/vocabulary.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  parsed,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { readNonNegativeInteger, readStringRecord } from "../ipc/payload.ts";
import { readJsonRecord, readValueFlowArray, readValueFlowBinding } from "./payloadFields.ts";

export interface ValueFlowSnapshot {
  readonly actorId: string;
  /** Whether the caller may define and publish flows. */
  readonly canManage: boolean;
  /** Drafts included. */
  readonly definitions: readonly ValueFlowDefinition[];
  readonly published: readonly PublishedValueFlow[];
  /** The caller's own. */
  readonly instances: readonly ValueFlowInstance[];
}

/**
 * Used for stages and operations alike. Zero is allowed and negative numbers are not; nothing here
 * checks that positions are unique or without gaps.
 */
const position = argument("position", readNonNegativeInteger);

/**
 * Built from the same argument descriptions as the requests, so the fields read from an item and
 * their types are stated once.
 */
const readValueFlowStage = recordReader(
  text("id"),
  text("name"),
  position,
  flag("completionEvidenceRequired"),
);
const readValueFlowMetric = recordReader(
  oneOf("aggregation", VALUE_FLOW_AGGREGATIONS),
  text("id"),
  text("name"),
);
/**
 * An operation names its stage by id. That the stage is in the same update is not checked here, as
 * each list is read on its own.
 */
const readValueFlowOperation = recordReader(
  text("id"),
  text("stageId"),
  text("name"),
  position,
  flag("required"),
);

/**
 * The `const` type parameter keeps a key such as "stages" as a literal type. Lists described this
 * way also get the limit of 500 items from `readValueFlowArray`.
 */
const items = <const Key extends string, Item>(key: Key, reader: (item: unknown) => Item) =>
  argument(key, (payload, name): readonly Item[] => readValueFlowArray(payload, name, reader));

/**
 * Shared by `create` and `update`. The update adds four lists, none of them optional, so a caller
 * also sends those that did not change, and an empty one where there is nothing.
 */
const basics = [text("name"), text("description"), text("timeZone")] as const;

export const valueFlowsRequests = requestGroup("valueFlows", {
  load: request(text("workspaceId")).returns<ValueFlowSnapshot>(),
  create: request(text("workspaceId"), spread(...basics)).returns<ValueFlowDefinition>(),
  update: request(
    text("workspaceId"),
    text("definitionId"),
    integer("expectedVersion"),
    spread(
      ...basics,
      items("stages", readValueFlowStage),
      items("bindings", readValueFlowBinding),
      items("metrics", readValueFlowMetric),
      items("operations", readValueFlowOperation),
    ),
  ).returns<ValueFlowDefinition>(),
  publish: request(
    text("workspaceId"),
    text("definitionId"),
    integer("expectedVersion"),
  ).returns<PublishedValueFlow>(),
  launch: request(
    text("workspaceId"),
    text("publishedId"),
    parsed("inputs", (value): JsonRecord => readJsonRecord(value)),
  ).returns<ValueFlowInstance>(),
  getInstance: request(text("workspaceId"), text("instanceId")).returns<ValueFlowInstance>(),
  advance: request(
    text("workspaceId"),
    text("instanceId"),
    integer("expectedVersion"),
    parsed("evidence", readStringRecord),
  ).returns<ValueFlowInstance>(),
  completeOperation: request(
    text("workspaceId"),
    text("instanceId"),
    integer("expectedVersion"),
    text("operationId"),
    text("note"),
  ),
  /** Resolves to false when the user cancels. */
  exportEvidence: request(text("workspaceId"), text("instanceId")).returns<boolean>(),
  metrics: request(text("workspaceId"), text("publishedId")).returns<readonly ValueFlowMetricSnapshot[]>(),
});
