import type { ConnectorUse } from "../connectors/agreedUse.ts";

/** What an automation does, for whom and when. Times are ISO 8601. */

export const AUTOMATION_MODES = ["CREATE_WORK_ITEM", "RUN_ONLY"] as const;
export type AutomationMode = (typeof AUTOMATION_MODES)[number];

/** What happens to a run that is due while an earlier one is still at work. */
export const CONCURRENCY_POLICIES = ["SKIP", "QUEUE", "REPLACE"] as const;

export const AUTOMATION_EXECUTOR_KINDS = ["AGENT", "SQUAD", "ORCHESTRATION"] as const;
/** Digital employees, and executors that are only a model, are of the kind "AGENT". */
export type AutomationExecutorKind = (typeof AUTOMATION_EXECUTOR_KINDS)[number];

export const AUTOMATION_TRIGGER_KINDS = ["SCHEDULE", "WEBHOOK", "API", "MANUAL"] as const;
export type AutomationTriggerKind = (typeof AUTOMATION_TRIGGER_KINDS)[number];

/** "SERVER" is the cloud sandbox, "PRINCIPAL_DEFAULT" the computer that the creator last used. */
export const AUTOMATION_LOCATIONS = ["SERVER", "PRINCIPAL_DEFAULT", "LOGICAL_RUNTIME"] as const;

export const AUTOMATION_LIMITS = {
  title: 160,
  /** The runbook and the profile together. */
  description: 20_000,
  runbook: 18_000,
  schedule: 120,
  eventFilter: 500,
  eventFilters: 20,
  triggers: 20,
  triggerPayload: 64_000,
  idempotencyKey: 160,
} as const;

/** The least and the greatest value of each field. */
export const RELIABILITY_RANGES = {
  timeoutSeconds: [30, 86_400],
  maxAttempts: [1, 10],
  initialBackoffSeconds: [1, 3600],
  failurePauseThreshold: [1, 100],
} as const;

/** The automation switches itself off after as many failed runs in a row as `failurePauseThreshold` says. */
export type ReliabilityPolicy = { readonly [Name in keyof typeof RELIABILITY_RANGES]: number };

/** For automations without a policy. */
export const DEFAULT_RELIABILITY: ReliabilityPolicy = {
  timeoutSeconds: 1800,
  maxAttempts: 2,
  initialBackoffSeconds: 60,
  failurePauseThreshold: 3,
};

export interface AutomationTrigger {
  readonly kind: AutomationTriggerKind;
  readonly enabled: boolean;
  /** Five CRON fields, for "SCHEDULE" only. */
  readonly schedule?: string | undefined;
  readonly timezone?: string | undefined;
  /** A webhook's call starts a run only if its body contains one of these texts. */
  readonly eventFilters?: readonly string[] | undefined;
}

interface AutomationFields {
  readonly title: string;
  /** The runbook and the profile: see `composeAutomationDescription`. */
  readonly description: string;
  readonly mode: AutomationMode;
  readonly concurrencyPolicy: (typeof CONCURRENCY_POLICIES)[number];
  readonly projectId?: string | undefined;
  readonly reliabilityPolicy?: ReliabilityPolicy | undefined;
  readonly validFrom?: string | undefined;
  readonly expiresAt?: string | undefined;
  readonly executionLocation?: (typeof AUTOMATION_LOCATIONS)[number] | undefined;
  readonly executionLogicalRuntimeId?: string | undefined;
  readonly triggers: readonly AutomationTrigger[];
  /** What its creator has agreed to of colleagues' connectors. Absent in a change, it stays. */
  readonly connectorUse?: readonly ConnectorUse[] | undefined;
}

export interface AutomationDefinition extends AutomationFields {
  /** Missing only in a quick create, whose executor the host makes. */
  readonly executorKind?: AutomationExecutorKind | undefined;
  readonly executorId?: string | undefined;
  /** Members who hear of its results, besides its creator. */
  readonly subscriberIds: readonly string[];
  readonly idempotencyKey?: string | undefined;
}

/** Replaces all fields but an absent executor and absent subscribers. */
export type AutomationDefinitionPatch = Omit<AutomationDefinition, "idempotencyKey" | "subscriberIds"> & {
  readonly subscriberIds?: readonly string[] | undefined;
};
