/*
 * Holds the fixed values and size limits of work items, with the checks that use them. The union
 * types are read off the `as const` arrays, so adding a value to an array changes both the type
 * and the checks made against that array.
 */
import { isOneOf } from "../validation/values.ts";

export const WORK_ITEM_STATUSES = [
  "BACKLOG",
  "TODO",
  "IN_PROGRESS",
  "IN_REVIEW",
  "DONE",
  "BLOCKED",
  "CANCELLED",
] as const;
export type WorkItemStatus = (typeof WORK_ITEM_STATUSES)[number];

/** No agent is started on an item in one of these. */
export const isInactiveWorkStatus = (status: string | undefined): boolean =>
  isOneOf(status, ["BACKLOG", "DONE", "CANCELLED"]);

/** Most urgent first. */
export const WORK_PRIORITIES = ["URGENT", "HIGH", "MEDIUM", "LOW", "NONE"] as const;
export type WorkPriority = (typeof WORK_PRIORITIES)[number];

export const WORK_ACTOR_TYPES = ["MEMBER", "AGENT", "DIGITAL_EMPLOYEE", "SQUAD", "ORCHESTRATION"] as const;
export type WorkActorType = (typeof WORK_ACTOR_TYPES)[number];

/**
 * `Type` can be narrowed to a single kind, or widened to `string` where the kind hasn't been
 * checked.
 */
export interface WorkActor<Type extends string = WorkActorType> {
  readonly type: Type;
  readonly id: string;
}

export const MY_WORK_SCOPES = ["all", "assigned", "created", "workers"] as const;

export const HUMAN_DECISIONS = ["APPROVED", "REJECTED"] as const;
export type HumanDecision = (typeof HUMAN_DECISIONS)[number];

export const WORK_EXECUTION_LOCATIONS = ["LOCAL_RUNTIME", "CLOUD_SANDBOX"] as const;
export type WorkExecutionLocation = (typeof WORK_EXECUTION_LOCATIONS)[number];
export type WorkExecutionLocationOverride = WorkExecutionLocation | "INHERIT";

/**
 * Throws for anything outside the list, "INHERIT" included, since that names no place to run.
 */
export function parseWorkExecutionLocation(value: unknown): WorkExecutionLocation {
  if (!isOneOf(value, WORK_EXECUTION_LOCATIONS)) throw new Error("WORK_EXECUTION_LOCATION_INVALID");
  return value;
}

/**
 * Takes "INHERIT" only in this exact spelling; other values fail with the same error as a plain
 * location.
 */
export const parseWorkExecutionLocationOverride = (value: unknown): WorkExecutionLocationOverride =>
  value === "INHERIT" ? value : parseWorkExecutionLocation(value);

/**
 * Upper-cases first, so "running" counts too. A state that isn't listed counts as not running.
 */
export const isRunningWorkItemExecutionState = (state: string): boolean =>
  isOneOf(state.toUpperCase(), ["QUEUED", "LEASED", "STARTING", "RUNNING"]);

export const MAX_WORK_TITLE = 500;
export const MAX_WORK_DESCRIPTION = 20_000;
export const MAX_ACCEPTANCE_CRITERIA = 20;
export const MAX_ACCEPTANCE_CRITERION = 1000;
export const MAX_WORK_CURSOR = 2048;
