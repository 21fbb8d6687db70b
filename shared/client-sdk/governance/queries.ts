import { hasControlCharacter, isOneOf, isRecord, isString, isUuid, present } from "../validation/values.ts";
import {
  AUDIT_ALERT_STATES,
  AUDIT_CATEGORIES,
  AUDIT_OUTCOMES,
  AUDIT_RISK_LEVELS,
  PRODUCTION_LOG_LEVELS,
} from "./vocabulary.ts";

/** The searches of the audit log and the production log, as pages, host and control plane check them. */

const MAX_PAGE = 1_000_000;
const MAX_AUDIT_PAGE_SIZE = 200;
export const DEFAULT_AUDIT_PAGE_SIZE = 100;

export const PRODUCTION_LOG_PAGE_SIZES = [10, 20, 50, 100] as const;
export const PRODUCTION_LOG_PAGE_SIZE = 50;

const TRACE_ID = /^[A-Za-z0-9-]{1,64}$/;
const INSTANT = /^\d{4}-\d{2}-\d{2}T.*(?:Z|[+-]\d{2}:\d{2})$/;

/** An instant with its zone, in UTC with milliseconds; undefined for anything else. */
export function toInstant(text: string): string | undefined {
  const time = INSTANT.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isFinite(time) ? new Date(time).toISOString() : undefined;
}

export interface GovernanceAuditSearchQuery {
  /** Inclusive. */
  readonly occurredFrom?: string;
  /** Exclusive. */
  readonly occurredUntil?: string;
  readonly category?: (typeof AUDIT_CATEGORIES)[number];
  readonly query?: string;
  readonly action?: string;
  readonly outcome?: (typeof AUDIT_OUTCOMES)[number];
  readonly riskLevel?: (typeof AUDIT_RISK_LEVELS)[number];
  readonly alertState?: (typeof AUDIT_ALERT_STATES)[number];
  readonly sourceSystem?: string;
  readonly targetType?: string;
  readonly targetId?: string;
  readonly traceId?: string;
  readonly runId?: string;
  readonly approvalId?: string;
  readonly actorId?: string;
  /** Not together with `page`. */
  readonly cursor?: string;
  readonly page?: number;
  readonly limit?: number;
}

export interface ProductionLogQuery {
  readonly traceId?: string;
  readonly level?: (typeof PRODUCTION_LOG_LEVELS)[number];
  readonly query?: string;
  readonly occurredFrom?: string;
  readonly occurredUntil?: string;
  readonly page?: number;
  readonly pageSize?: number;
}

type Refuse = () => never;

/** Reads the members of one query. An absent member stays absent; an empty or malformed one is refused. */
function memberReader(value: unknown, refuse: Refuse, trimsIds = true) {
  const record = isRecord(value) ? value : refuse();
  const seen = new Set<string>();
  const member = <Value>(key: string, read: (given: unknown) => Value): Value | undefined => {
    seen.add(key);
    return record[key] === undefined ? undefined : read(record[key]);
  };
  const readText = (given: unknown, max: number) => {
    const text = isString(given) ? given.trim() : "";
    return text !== "" && text.length <= max && !hasControlCharacter(text) ? text : refuse();
  };
  return {
    text: (key: string, max: number) => member(key, (given) => readText(given, max)),
    instant: (key: string) => member(key, (given) => toInstant(readText(given, 64)) ?? refuse()),
    uuid: (key: string) =>
      member(key, (given) => {
        const text = trimsIds ? readText(given, 36) : given;
        return isUuid(text) ? text.toLowerCase() : refuse();
      }),
    oneOf: <const Value extends string>(key: string, allowed: readonly Value[]) =>
      member(key, (given) => (isOneOf(given, allowed) ? given : refuse())),
    integer: (key: string, max: number) =>
      member(key, (given) =>
        Number.isSafeInteger(given) && (given as number) >= 1 && (given as number) <= max
          ? (given as number)
          : refuse(),
      ),
    requireNoOthers: () => Object.keys(record).every((key) => seen.has(key)) || refuse(),
  };
}

function requireOrder(from: string | undefined, until: string | undefined, refuse: Refuse): void {
  if (from !== undefined && until !== undefined && from >= until) refuse();
}

export function readAuditSearchQuery(
  value: unknown,
  refuse: Refuse,
  trimsIds?: boolean,
): GovernanceAuditSearchQuery {
  const read = memberReader(value, refuse, trimsIds);
  const query = {
    occurredFrom: read.instant("occurredFrom"),
    occurredUntil: read.instant("occurredUntil"),
    category: read.oneOf("category", AUDIT_CATEGORIES),
    query: read.text("query", 256),
    action: read.text("action", 160),
    outcome: read.oneOf("outcome", AUDIT_OUTCOMES),
    riskLevel: read.oneOf("riskLevel", AUDIT_RISK_LEVELS),
    alertState: read.oneOf("alertState", AUDIT_ALERT_STATES),
    sourceSystem: read.text("sourceSystem", 96),
    targetType: read.text("targetType", 96),
    targetId: read.text("targetId", 512),
    traceId: read.text("traceId", 256),
    runId: read.uuid("runId"),
    approvalId: read.uuid("approvalId"),
    actorId: read.uuid("actorId"),
    cursor: read.text("cursor", 512),
    page: read.integer("page", MAX_PAGE),
    limit: read.integer("limit", MAX_AUDIT_PAGE_SIZE),
  };
  read.requireNoOthers();
  requireOrder(query.occurredFrom, query.occurredUntil, refuse);
  if (query.cursor !== undefined && query.page !== undefined) refuse();
  return present(query) as GovernanceAuditSearchQuery;
}

export function readProductionLogSearchQuery(value: unknown, refuse: Refuse): ProductionLogQuery {
  const read = memberReader(value, refuse);
  const query = {
    traceId: read.text("traceId", 64),
    level: read.oneOf("level", PRODUCTION_LOG_LEVELS),
    query: read.text("query", 256),
    occurredFrom: read.instant("occurredFrom"),
    occurredUntil: read.instant("occurredUntil"),
    page: read.integer("page", MAX_PAGE),
    pageSize: read.integer("pageSize", Math.max(...PRODUCTION_LOG_PAGE_SIZES)),
  };
  read.requireNoOthers();
  requireOrder(query.occurredFrom, query.occurredUntil, refuse);
  if (query.traceId !== undefined && !TRACE_ID.test(query.traceId)) refuse();
  if (query.pageSize !== undefined && !PRODUCTION_LOG_PAGE_SIZES.some((size) => size === query.pageSize))
    refuse();
  return present(query) as ProductionLogQuery;
}

const RECENT_DAYS = 30;

/** Where the audit log begins when it opens. */
export const governanceAuditRecentFrom = (now = Date.now()): string =>
  new Date(now - RECENT_DAYS * 24 * 60 * 60_000).toISOString();
