import {
  absentOr,
  hasFields,
  isBoolean,
  isCount,
  isIdentifier,
  isOneOf,
  isString,
} from "../validation/values.ts";

export const WORK_INBOX_SCOPES = [
  "all",
  "mentioned",
  "created",
  "approval",
  "clarification",
  "shared",
] as const;
export const WORK_INBOX_SORTS = ["recent", "oldest", "priority"] as const;
export const DEFAULT_WORK_INBOX_PAGE_SIZE = 20;

export interface WorkInboxQuery {
  readonly scope: (typeof WORK_INBOX_SCOPES)[number];
  readonly q: string;
  readonly statuses: readonly string[];
  readonly needsResponse: boolean;
  readonly sort: (typeof WORK_INBOX_SORTS)[number];
  readonly page: number;
  readonly pageSize: number;
  /** Selects the work item that this notification is about. */
  readonly notificationId?: string;
  /**
   * The member's local day, such as "2027-03-01". With it, their own open items that are due by then need them, too, and
   * what is due soonest comes first.
   */
  readonly dueBy?: string;
  /** The order is that of `sort` also with `dueBy`. */
  readonly keepsOrder?: boolean;
}

// No schema: the bridge bundles this parser.
const queryFields = {
  scope: (value: unknown) => isOneOf(value, WORK_INBOX_SCOPES),
  q: (value: unknown) => isString(value) && value.length <= 200,
  statuses: (value: unknown) => Array.isArray(value) && value.length <= 50 && value.every(isIdentifier),
  needsResponse: isBoolean,
  sort: (value: unknown) => isOneOf(value, WORK_INBOX_SORTS),
  page: (value: unknown) => isCount(value) && value >= 1,
  pageSize: (value: unknown) => isCount(value) && value >= 1 && value <= 100,
  notificationId: absentOr(isIdentifier),
  dueBy: absentOr((value) => isString(value) && /^\d{4}-\d\d-\d\d$/.test(value)),
  keepsOrder: absentOr(isBoolean),
};

export function parseWorkInboxQuery(value: unknown): WorkInboxQuery {
  if (!hasFields(value, queryFields)) throw new Error("WORK_INBOX_QUERY_INVALID");
  const query = value as unknown as WorkInboxQuery;
  return { ...query, q: query.q.trim(), statuses: [...new Set(query.statuses)] };
}
