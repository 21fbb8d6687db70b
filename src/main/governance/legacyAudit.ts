/*
 * Answers an audit search from one listing call. The list is parsed, filtered, sorted and cut into
 * a page; the summary counts the matches, while the facets describe the whole list. Nothing is
 * kept between calls: a cursor is an offset into a result that is computed again, so records that
 * arrive between two pages can shift the items.
 */
import {
  GOVERNANCE_RESPONSE_INVALID,
  MAX_AUDIT_FACETS,
  MAX_AUDIT_LIST,
  parseAuditEntry,
  type GovernanceAuditActorFacet,
  type GovernanceAuditEntry,
  type GovernanceAuditFacets,
  type GovernanceAuditPage,
  type GovernanceAuditSummary,
} from "@corvane/client-sdk/governance/auditRecords.ts";
import {
  DEFAULT_AUDIT_PAGE_SIZE,
  type GovernanceAuditSearchQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { HIGH_RISK_LEVELS, UNSUCCESSFUL_OUTCOMES } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { GovernanceContext } from "./context.ts";

/** The search for control planes that only list their newest records: the host filters and pages the list. */

const collator = new Intl.Collator("en-US");

/**
 * Returning `never` lets this stand as a branch of an expression, and as the handler that
 * readAuditSearchQuery calls.
 */
export function refuseAuditQuery(): never {
  throw new Error("DESKTOP_GOVERNANCE_QUERY_INVALID");
}

/** In the control plane's order. */
export async function loadAuditList(context: GovernanceContext): Promise<GovernanceAuditEntry[]> {
  const listed: unknown = await context.api.listGovernanceAuditV1();
  // A list of exactly MAX_AUDIT_LIST is accepted; the facets then report it as truncated.
  if (!Array.isArray(listed) || listed.length > MAX_AUDIT_LIST) throw new Error(GOVERNANCE_RESPONSE_INVALID);
  return listed.map((entry) => parseAuditEntry(entry, context));
}

/**
 * The `satisfies` clause makes the compiler refuse a name that is missing from either the record
 * or the query.
 */
const EXACT_FILTERS = [
  "category",
  "action",
  "outcome",
  "riskLevel",
  "alertState",
  "sourceSystem",
  "targetType",
  "targetId",
  "traceId",
  "runId",
  "approvalId",
  "actorId",
] as const satisfies readonly (keyof GovernanceAuditEntry & keyof GovernanceAuditSearchQuery)[];

/**
 * Absent fields join as empty text. The fields form one string, so a search text with a space can
 * match across two neighbours.
 */
const searchedText = (entry: GovernanceAuditEntry) =>
  [
    entry.action,
    entry.sourceSystem,
    entry.targetType,
    entry.targetId,
    entry.targetDisplayName,
    entry.evidence,
    entry.actorId,
    entry.actorDisplayName,
    entry.actorEmail,
    entry.traceId,
    entry.runId,
    entry.approvalId,
  ]
    .join(" ")
    .toLocaleLowerCase();

/**
 * The start of the range is included and its end is not, so a record on the border of two
 * adjoining ranges is found in one of them. A filter on a field that the record lacks does not
 * match.
 */
const legacyAuditMatches = (query: GovernanceAuditSearchQuery) => (entry: GovernanceAuditEntry) =>
  (query.query === undefined || searchedText(entry).includes(query.query.toLocaleLowerCase())) &&
  (query.occurredFrom === undefined || entry.occurredAt >= query.occurredFrom) &&
  (query.occurredUntil === undefined || entry.occurredAt < query.occurredUntil) &&
  EXACT_FILTERS.every((name) => query[name] === undefined || entry[name] === query[name]);

const descending = (one: string, other: string) => (one === other ? 0 : one < other ? 1 : -1);

/**
 * Records of the same time are ordered by id. Without that, their order would follow the listing,
 * and a page could repeat or skip some of them.
 */
const compareAuditEntries = (one: GovernanceAuditEntry, other: GovernanceAuditEntry) =>
  descending(one.occurredAt, other.occurredAt) || descending(one.id, other.id);

function legacyCursorOffset(cursor: string | undefined, total: number): number {
  if (cursor === undefined) return 0;
  // Text that does not fit the pattern becomes NaN, which fails the comparison below and is
  // refused too. With 46 matches, "legacy:46" gives an empty page, while "legacy:47" and
  // "legacy:0040" are refused.
  const offset = Number(/^legacy:(\d{1,3})$/.exec(cursor)?.[1] ?? Number.NaN);
  return offset <= total ? offset : refuseAuditQuery();
}

const auditSummary = (entries: readonly GovernanceAuditEntry[]): GovernanceAuditSummary => ({
  total: entries.length,
  highRiskCount: entries.filter(({ riskLevel }) => isOneOf(riskLevel, HIGH_RISK_LEVELS)).length,
  deniedOrFailedCount: entries.filter(({ outcome }) => isOneOf(outcome, UNSUCCESSFUL_OUTCOMES)).length,
  alertCount: entries.filter(({ alertState }) => alertState !== "NONE").length,
  healthSampleCount: 0,
  continuityStatus: "UNAVAILABLE",
  healthAsOf: new Date().toISOString(),
});

/**
 * Gathers one entry per actor id. The first name and the first email found are kept, and they may
 * come from different records.
 */
function actorFacets(entries: readonly GovernanceAuditEntry[]): GovernanceAuditActorFacet[] {
  const actors = new Map<string, { id: string; displayName?: string; email?: string }>();
  for (const { actorId: id, actorDisplayName, actorEmail } of entries) {
    if (id === undefined) continue;
    const actor = actors.get(id) ?? { id };
    if (actorDisplayName !== undefined) actor.displayName ??= actorDisplayName;
    if (actorEmail !== undefined) actor.email ??= actorEmail;
    actors.set(id, actor);
  }
  const labelOf = ({ id, displayName, email }: GovernanceAuditActorFacet) => displayName ?? email ?? id;
  // The fixed locale keeps the order the same on every host. Actors with equal labels are ordered
  // by id.
  return [...actors.values()].toSorted(
    (one, other) => collator.compare(labelOf(one), labelOf(other)) || collator.compare(one.id, other.id),
  );
}

function legacyAuditFacets(entries: readonly GovernanceAuditEntry[]): GovernanceAuditFacets {
  const valuesOf = (name: "action" | "sourceSystem" | "targetType") =>
    [...new Set(entries.map((entry) => entry[name]))].toSorted(collator.compare);
  const [actions, sources, targetTypes] = [
    valuesOf("action"),
    valuesOf("sourceSystem"),
    valuesOf("targetType"),
  ];
  const actors = actorFacets(entries);
  // The lists are cut after sorting, but `truncated` looks at their full lengths. A full list of
  // records counts as well, since older ones may lie beyond it.
  return {
    actions: actions.slice(0, MAX_AUDIT_FACETS),
    actors: actors.slice(0, MAX_AUDIT_FACETS),
    sources: sources.slice(0, MAX_AUDIT_FACETS),
    targetTypes: targetTypes.slice(0, MAX_AUDIT_FACETS),
    truncated:
      entries.length === MAX_AUDIT_LIST ||
      [actions, sources, targetTypes, actors].some(({ length }) => length > MAX_AUDIT_FACETS),
  };
}

export async function searchLegacyAudit(
  context: GovernanceContext,
  query: GovernanceAuditSearchQuery,
): Promise<GovernanceAuditPage> {
  const listed = await loadAuditList(context);
  const found = listed.filter(legacyAuditMatches(query)).toSorted(compareAuditEntries);
  const { cursor, page, limit = DEFAULT_AUDIT_PAGE_SIZE } = query;
  // Pages count from 1: page 3 with a limit of 20 starts at 40. A page past the end is empty,
  // where a cursor past the end is refused.
  const offset =
    page === undefined
      ? legacyCursorOffset(cursor, found.length)
      : Math.min((page - 1) * limit, found.length);
  // With 46 matches and an offset of 40, the end is 46, so six items are returned and no cursor
  // follows.
  const end = Math.min(offset + limit, found.length);
  const hasMore = end < found.length;
  // The facets come from the unfiltered list, so a chosen filter does not remove the other
  // choices.
  return {
    items: found.slice(offset, end),
    ...(hasMore && { nextCursor: `legacy:${end}` }),
    hasMore,
    summary: auditSummary(found),
    facets: legacyAuditFacets(listed),
  };
}
