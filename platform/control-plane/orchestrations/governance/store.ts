/*
 * Declares the record tables behind the governance of orchestrations: policy and its changes,
 * usage access, triggers, their firing state, and variables. Each table joins the type of its
 * fields to its stored name and its error codes. Policy, usage access and trigger state take the
 * id of what they belong to, so they are looked up directly by that id. The migrations at the end
 * are made from the same table objects, so a new table has to be added there too.
 */
import type {
  OrchestrationPolicySettings,
  OrchestrationUsageAccess,
  PolicyChange,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type { OrchestrationTriggerDraft } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import type { VariableKind } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { recordTable, type StoredRecord } from "../../storage/records.ts";

/** At most one a workspace, under the workspace's id. */
export const policyTable = recordTable<OrchestrationPolicySettings>({
  name: "orchestration_policies",
  aggregateType: "orchestration_policy",
  notFoundCode: "ORCHESTRATION_POLICY_NOT_FOUND",
  conflictCode: "ORCHESTRATION_POLICY_VERSION_CONFLICT",
});

export const policyChangeTable = recordTable<{
  readonly actorId: string;
  readonly actorName: string;
  readonly searchText: string;
  readonly categories: readonly string[];
  readonly changes: readonly PolicyChange[];
}>({
  name: "orchestration_policy_changes",
  aggregateType: "orchestration_policy_change",
  notFoundCode: "ORCHESTRATION_POLICY_CHANGE_NOT_FOUND",
});

/** Under the orchestration's id. */
export const usageAccessTable = recordTable<Pick<OrchestrationUsageAccess, "scope" | "memberIds">>({
  name: "orchestration_usage_access",
  aggregateType: "orchestration_usage_access",
  notFoundCode: "ORCHESTRATION_DEFINITION_NOT_FOUND",
  conflictCode: "ORCHESTRATION_VERSION_CONFLICT",
});

/**
 * The draft's definitionId is stored as orchestrationId, and presentTrigger turns it back for
 * callers. The other fields of the draft are kept under their own names.
 */
export interface TriggerFields extends Omit<OrchestrationTriggerDraft, "definitionId"> {
  readonly orchestrationId: string;
  /** Of the orchestration, folded, to sort and to search by. */
  readonly name: string;
  /**
   * Runs start under this member's membership, and notices about the trigger go to them. After a
   * takeover it differs from createdBy.
   */
  readonly runAsActorId: string;
  /** When they took it over from somebody else. */
  readonly runAsSince?: string | undefined;
  /** Of that member. */
  readonly locale: Locale;
  /**
   * Null leaves the version to what the runner has confirmed; an id pins the runs to that version.
   * Moving the trigger to another orchestration sets it back to null.
   */
  readonly snapshotId: string | null;
  readonly createdBy: string;
}

export type StoredTrigger = StoredRecord<TriggerFields>;

export const triggerTable = recordTable<TriggerFields>({
  name: "orchestration_triggers",
  aggregateType: "orchestration_trigger",
  notFoundCode: "ORCHESTRATION_TRIGGER_NOT_FOUND",
  conflictCode: "ORCHESTRATION_TRIGGER_VERSION_CONFLICT",
  event: ({ orchestrationId }) => ({ payload: { orchestrationId } }),
});

/**
 * A start stores the run's id with a null code, a failure the code with a null id. Switching the
 * orchestration off writes only the code, so an earlier run id can stand beside it.
 */
export interface TriggerState {
  /** Empty until it has fired. */
  readonly lastFiredAt: string;
  readonly lastRunId: string | null;
  readonly lastFailureCode: string | null;
}

/** Under the trigger's id, apart from it: firing must not get in the way of somebody who edits the trigger. */
export const triggerStateTable = recordTable<TriggerState>({
  name: "orchestration_trigger_states",
  aggregateType: "orchestration_trigger_state",
  notFoundCode: "ORCHESTRATION_TRIGGER_NOT_FOUND",
});

export const variableTable = recordTable<{
  readonly name: string;
  readonly bindingName: string | null;
  readonly kind: VariableKind;
  readonly category: "VARIABLE" | "DATABASE";
  readonly description: string;
  readonly searchText: string;
  readonly sealedValue: string;
  readonly updatedBy: string;
}>({
  name: "orchestration_variables",
  aggregateType: "orchestration_variable",
  notFoundCode: "ORCHESTRATION_VARIABLE_NOT_FOUND",
  conflictCode: "ORCHESTRATION_VARIABLE_VERSION_CONFLICT",
});

/**
 * An index stands after the table it is built on. The one on orchestrationId serves the lookups of
 * an orchestration's triggers.
 */
export const governanceMigrations = {
  "create-orchestration-policies": policyTable.createTable(),
  "create-orchestration-policy-changes": policyChangeTable.createTable(),
  "create-orchestration-usage-access": usageAccessTable.createTable(),
  "create-orchestration-triggers": triggerTable.createTable(),
  "index-orchestration-triggers": triggerTable.createIndex("orchestrationId"),
  "create-orchestration-trigger-states": triggerStateTable.createTable(),
  "create-orchestration-variables": variableTable.createTable(),
  "index-orchestration-variables": variableTable.createIndex("name"),
};
