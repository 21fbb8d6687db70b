import type { ValueRecord } from "../../validation/values.ts";
import type { NumberedOrchestrationPage, OrchestrationListFilter } from "../productRecords.ts";

export const TRIGGER_TYPES = ["CRON", "WEBHOOK"] as const;
export type OrchestrationTriggerType = (typeof TRIGGER_TYPES)[number];
export const TRIGGER_MISFIRE_POLICIES = ["SKIP", "FIRE_ONCE", "CATCH_UP"] as const;
export type TriggerMisfirePolicy = (typeof TRIGGER_MISFIRE_POLICIES)[number];

export type OrchestrationTriggerAction = "CHANGE" | "READ_CALLS";

export interface OrchestrationTriggerChange {
  readonly definitionId?: string | undefined;
  readonly enabled: boolean;
  /** `expression` of a "CRON" trigger: six fields, seconds first. */
  readonly configuration: ValueRecord;
  readonly timezone: string;
  readonly misfirePolicy: TriggerMisfirePolicy;
  readonly maxCatchUp: number;
}

export interface OrchestrationTriggerDraft extends OrchestrationTriggerChange {
  readonly definitionId: string;
  readonly type: OrchestrationTriggerType;
}

export interface OrchestrationTrigger extends OrchestrationTriggerDraft {
  readonly id: string;
  readonly version: number;
  readonly orchestrationName: string;
  /** Whose rights its runs have. */
  readonly runAsActorId: string;
  /** Runs this published version, and not the active one. */
  readonly snapshotId?: string | undefined;
  readonly nextDueAt?: string | undefined;
  /** Where outside systems call a "WEBHOOK" trigger, with its secret as the bearer. */
  readonly webhookUrl?: string | undefined;
  readonly lastFiredAt?: string | undefined;
  readonly lastRunId?: string | undefined;
  /** Why it last started nothing. */
  readonly lastFailureCode?: string | undefined;
  /** What its reader may do: change it and repeat its calls, and read what these have brought. Missing where anybody may. */
  readonly allowedActions?: readonly OrchestrationTriggerAction[] | undefined;
  readonly createdBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export const isTriggerActionAllowed = (
  { allowedActions }: Pick<OrchestrationTrigger, "allowedActions">,
  action: OrchestrationTriggerAction,
): boolean => allowedActions?.includes(action) ?? true;

export type OrchestrationTriggerPage = NumberedOrchestrationPage<OrchestrationTrigger>;

export interface OrchestrationTriggerPageRequest extends OrchestrationListFilter {
  readonly status: "ALL" | "ENABLED" | "DISABLED";
  readonly type: "ALL" | OrchestrationTriggerType;
  readonly sortBy: "updatedAt" | "createdAt" | "name";
  readonly direction: "ascending" | "descending";
  readonly page: number;
  readonly pageSize: number;
  /** In the orchestrations' names. */
  readonly query?: string | undefined;
}

export interface IssuedWebhookSecret {
  /** Shown once. */
  readonly secret?: string | undefined;
}

export interface CreatedOrchestrationTrigger extends IssuedWebhookSecret {
  readonly trigger: OrchestrationTrigger;
}

/** The caller's own membership, at the version that they saw. */
export interface TriggerRunAsBinding {
  /** Empty for whichever version is active. */
  readonly snapshotId: string;
  readonly grantId: string;
  readonly grantVersion: number;
}

export interface TriggerDelivery {
  readonly id: string;
  /** The sender's name for it. */
  readonly deliveryKey?: string | undefined;
  readonly status: "ACCEPTED" | "REJECTED";
  readonly failureCode?: string | undefined;
  /** The start of what was sent, for those who may read that. */
  readonly preview?: string | undefined;
  /** Somebody else answered for the webhook then, so it isn't repeated: whoever does now would read it. */
  readonly isFromBefore?: boolean | undefined;
  readonly replayCount: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export type TriggerDeliveryPage = NumberedOrchestrationPage<TriggerDelivery>;

export interface TriggerDeliveryPageRequest {
  readonly page: number;
  readonly pageSize: number;
  readonly query: string | undefined;
}

export interface DeliveryReplay {
  readonly requestId: string;
  readonly reason: string;
}

/** What the dialog of a trigger holds. */
export interface OrchestrationTriggerForm {
  readonly definitionId: string;
  readonly type: OrchestrationTriggerType;
  readonly expression: string;
  readonly timezone: string;
  readonly misfirePolicy: TriggerMisfirePolicy;
  readonly maxCatchUp: string;
}

export function orchestrationTriggerFromDraft(form: OrchestrationTriggerForm): OrchestrationTriggerDraft {
  const { definitionId, type, expression, timezone, misfirePolicy, maxCatchUp } = form;
  const common = { definitionId, type, enabled: true };
  if (type !== "CRON")
    return { ...common, configuration: {}, timezone: "UTC", misfirePolicy: "SKIP", maxCatchUp: 1 };
  return {
    ...common,
    configuration: { expression: expression.trim() },
    timezone: timezone.trim(),
    misfirePolicy,
    maxCatchUp: misfirePolicy === "CATCH_UP" ? Number(maxCatchUp.trim()) : 1,
  };
}

export interface ScheduleForm {
  /** Anything else means daily. */
  readonly frequency: "MINUTES" | "HOURLY" | "WEEKLY" | "MONTHLY" | (string & {});
  readonly interval?: string | number;
  readonly minute?: string | number;
  /** Such as "09:05". */
  readonly time?: string;
  readonly weekday?: string | number;
  readonly monthDay?: string | number;
}

/** Six fields, seconds first. */
export function buildOrchestrationCronExpression(form: ScheduleForm): string {
  const { frequency, interval = "", time = "00:00", weekday = "*", monthDay = "*" } = form;
  if (frequency === "MINUTES") return `0 */${interval} * * * *`;
  if (frequency === "HOURLY") return `0 ${form.minute ?? 0} * * * *`;
  const [hour, minute] = time.split(":").map(Number);
  const day = frequency === "MONTHLY" ? monthDay : "*";
  return `0 ${minute} ${hour} ${day} * ${frequency === "WEEKLY" ? weekday : "*"}`;
}
