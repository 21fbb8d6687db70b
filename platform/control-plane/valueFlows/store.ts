/*
 * Describes the records behind value flows and the tables that hold them. A definition is drafted
 * in one table, copied on publishing into another, and followed from there by instances, which
 * refer to the copy by `publishedId`.
 */
import type { JsonRecord } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import type { ValueFlowBasics, ValueFlowDocument } from "@corvane/client-sdk/valueFlows/records.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";

interface DefinitionFields extends ValueFlowBasics, ValueFlowDocument {
  readonly status: "DRAFT" | "PUBLISHED";
  readonly createdBy: string;
}

interface PublishedFields extends ValueFlowDocument {
  readonly definitionId: string;
  /**
   * The definition's version just before publishing, not the one that publishing gave it.
   */
  readonly definitionVersion: number;
  readonly name: string;
  readonly timeZone: string;
}

interface InstanceFields {
  readonly publishedId: string;
  readonly ownerActorId: string;
  readonly status: "ACTIVE" | "COMPLETED";
  /**
   * Counts from 0 into the published flow's `stages`, and stays at the last stage after
   * completion.
   */
  readonly currentStageIndex: number;
  readonly inputs: JsonRecord;
  /**
   * Null while ACTIVE; set in the same update that makes the status COMPLETED.
   */
  readonly completedAt: string | null;
}

export type PublishedFlow = StoredRecord<PublishedFields>;
export type FlowInstance = StoredRecord<InstanceFields>;

export const definitionTable = recordTable<DefinitionFields>({
  name: "value_flows",
  aggregateType: "value_flow",
  notFoundCode: "VALUE_FLOW_NOT_FOUND",
});

/** Immutable, and kept for the instances that follow it. */
export const publishedTable = recordTable<PublishedFields>({
  name: "published_value_flows",
  aggregateType: "published_value_flow",
  notFoundCode: "VALUE_FLOW_PUBLISHED_NOT_FOUND",
});

export const instanceTable = recordTable<InstanceFields>({
  name: "value_flow_instances",
  aggregateType: "value_flow_instance",
  notFoundCode: "VALUE_FLOW_INSTANCE_NOT_FOUND",
  // Names the owner as the target of the instance's events.
  event: ({ ownerActorId }) => ({ targetUserId: ownerActorId }),
});
