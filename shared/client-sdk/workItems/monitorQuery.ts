import {
  absentOr,
  hasFields,
  isBoolean,
  isCount,
  isOneOf,
  isRecord,
  isString,
  isUuid,
  present,
  type ValueTest,
} from "../validation/values.ts";
import {
  MAX_WORK_CURSOR,
  WORK_ITEM_STATUSES,
  WORK_PRIORITIES,
  type WorkItemStatus,
  type WorkPriority,
} from "./vocabulary.ts";

export const WORK_MONITOR_SORTS = ["updated", "created", "priority", "due"] as const;
/** "assigned" and "created" refer to the caller; "members" and "agents" to the kind of assignee. */
export const WORK_MONITOR_SCOPES = ["all", "assigned", "created", "members", "agents", "unassigned"] as const;
export const WORK_EXECUTION_FILTERS = ["running", "waiting"] as const;

/** An empty list filters nothing. */
export interface WorkMonitorQuery {
  /** Words that must all occur in the identifier, the title or the start of the description. */
  readonly q: string;
  readonly scope: (typeof WORK_MONITOR_SCOPES)[number];
  readonly statuses: readonly WorkItemStatus[];
  readonly priorities: readonly WorkPriority[];
  readonly assigneeIds: readonly string[];
  readonly labelIds: readonly string[];
  readonly projectId?: string | undefined;
  readonly execution?: (typeof WORK_EXECUTION_FILTERS)[number] | undefined;
  /** Leaves out this item, for picking another to link it with. */
  readonly relationFor?: string | undefined;
  /** "due" puts the earliest first, the others the latest or most urgent. */
  readonly sort: (typeof WORK_MONITOR_SORTS)[number];
  readonly cursor?: string | undefined;
  /** 1 to 100. */
  readonly limit: number;
  /** Counting reads every match, so use a separate request, with `limit` 1. */
  readonly withCounts?: boolean | undefined;
}

export const defaultWorkMonitorQuery: WorkMonitorQuery = {
  q: "",
  scope: "all",
  statuses: [],
  priorities: [],
  assigneeIds: [],
  labelIds: [],
  sort: "updated",
  limit: 50,
};

const listOf = (test: ValueTest) => (value: unknown) =>
  Array.isArray(value) && value.length <= 50 && value.every(test);

// No schema: the bridge bundles this parser.
const queryFields = {
  q: (value: unknown) => isString(value) && value.length <= 200,
  scope: (value: unknown) => isOneOf(value, WORK_MONITOR_SCOPES),
  statuses: listOf((value) => isOneOf(value, WORK_ITEM_STATUSES)),
  priorities: listOf((value) => isOneOf(value, WORK_PRIORITIES)),
  assigneeIds: listOf(isUuid),
  labelIds: listOf(isUuid),
  projectId: absentOr(isUuid),
  execution: absentOr((value) => isOneOf(value, WORK_EXECUTION_FILTERS)),
  relationFor: absentOr(isUuid),
  sort: (value: unknown) => isOneOf(value, WORK_MONITOR_SORTS),
  cursor: absentOr((value) => isString(value) && value.length <= MAX_WORK_CURSOR),
  limit: (value: unknown) => isCount(value) && value >= 1 && value <= 100,
  withCounts: absentOr(isBoolean),
};

/** Missing fields take their defaults. */
export function parseWorkMonitorQuery(value: unknown): WorkMonitorQuery {
  const query: unknown = isRecord(value) && { ...defaultWorkMonitorQuery, ...present(value) };
  if (!hasFields(query, queryFields)) throw new Error("WORK_MONITOR_QUERY_INVALID");
  return query as unknown as WorkMonitorQuery;
}
