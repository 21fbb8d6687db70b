/*
 * Answers searches of a workspace's audit log and opens single records of it. A search turns its
 * query into conditions on `audit_index`, picks the index to read it by, pages through times and
 * positions newest first, and then parses the stored JSON of that one page. The summary adds up
 * the same conditions without the cursor, from daily totals where no filter is set, while the
 * facets describe the whole workspace whatever the query. Nothing here writes: index, terms and
 * daily totals must have been filled beforehand.
 */
import {
  MAX_AUDIT_FACETS,
  MAX_AUDIT_ITEMS,
  MAX_AUDIT_LIST,
  MAX_HEALTH_SAMPLES,
  type AuditEventRecord,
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
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../../module.ts";
import {
  allRows,
  fragment,
  type Fragment,
  joinFragments,
  sqlName,
  type Row,
} from "../../storage/fragments.ts";
import { pageByCursor } from "../../storage/paging.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { auditTable, type AuditRecord } from "../store.ts";
import { auditQueryTerms, FILTER_COLUMNS, fingerprintOf, sourceOf, workspaceTerm } from "./index.ts";

type EntryRecord = Omit<GovernanceAuditEntry, "sensitivityLevel">;

/** A filter that leaves no more than this is looked at record by record. */
const FEW = 5000;

/** One malformed id would have the whole page refused. */
const uuidOf = <const Name extends string>(name: Name, id: string | undefined) =>
  (isUuid(id) ? { [name]: id } : {}) as { readonly [Key in Name]?: string };

/**
 * Source and target type are derived just as `indexAuditRecord` derives them, so that what an
 * entry shows can be used as a filter value. Ids that are no UUID are left out instead of passed
 * on. Both times come from `createdAt`.
 */
function toEntry(record: AuditRecord): EntryRecord {
  const { actorDisplayName, targetDisplayName } = record;
  return {
    id: record.id,
    tenantId: record.tenantId,
    workspaceId: record.workspaceId,
    ...uuidOf("actorId", record.actorId),
    ...(actorDisplayName !== undefined && { actorDisplayName: actorDisplayName.slice(0, 100) }),
    sourceSystem: sourceOf(record.action),
    action: record.action,
    category: record.category,
    outcome: record.outcome,
    riskLevel: record.riskLevel,
    sensitivity: "INTERNAL",
    alertState: "NONE",
    targetType: record.targetType.toLowerCase(),
    targetId: record.targetId,
    ...(targetDisplayName !== undefined && { targetDisplayName }),
    ...uuidOf("runId", record.runId),
    ...uuidOf("approvalId", record.approvalId),
    occurredAt: record.createdAt,
    ingestedAt: record.createdAt,
  };
}

/**
 * Reads the records themselves rather than `audit_index`, and stops at MAX_AUDIT_LIST.
 */
export const listAudit = (plane: ControlPlane, scope: WorkspaceScope): EntryRecord[] =>
  auditTable.list(plane, scope, { descending: true }, MAX_AUDIT_LIST).map(toEntry);

interface Filter {
  /**
   * Goes into the WHERE clause whether or not this filter is the one chosen for access, so that
   * the choice changes the speed and not the result.
   */
  readonly condition: Fragment;
  /** How to read the table when this filter leaves the fewest records. */
  readonly access: Fragment;
  /** Selects one row for each match, of which as many are counted as decide the choice. */
  readonly matches: Fragment;
}

/**
 * Undefined means that the query held no usable term, which the caller turns into an empty result.
 * FTS5 wants all terms of a match to be present, so the workspace's own term keeps other
 * workspaces' records out.
 */
function textFilter(plane: ControlPlane, workspaceId: string, query: string): Filter | undefined {
  const terms = auditQueryTerms(query);
  if (terms.length === 0) return undefined;
  // A term holds only letters and digits, so it cannot leave its quotes.
  const exact = [workspaceTerm(workspaceId), ...terms].map((term) => `"${term}"`).join(" ");
  const select = (match: string) => fragment`SELECT rowid FROM audit_terms WHERE audit_terms MATCH ${match}`;
  // Stops at FEW, so a result of that length means "at least so many" and can't stand for the
  // complete list.
  const firstOf = (match: string) =>
    allRows(plane, fragment`${select(match)} LIMIT ${FEW}`).map(({ rowid }) => Number(rowid));
  // The last word may still be being typed. Its beginning alone has many more records to go through.
  const found = firstOf(exact);
  // The star follows the last closing quote and so widens the last term alone: `"sales" "delet"`
  // becomes `"sales" "delet"*`. Whether the exact words find something is decided for the
  // workspace as a whole, before other filters are applied.
  const match = found.length > 0 ? exact : `${exact}*`;
  const positions = found.length > 0 ? found : firstOf(match);
  // A few are looked up once, and not again for each question about them.
  const matches =
    positions.length < FEW
      ? fragment`SELECT value FROM json_each(${JSON.stringify(positions)})`
      : select(match);
  // NOT INDEXED rules out the secondary indexes, but SQLite may still look rows up by `position`,
  // which is the table's integer primary key.
  return { condition: fragment`position IN (${matches})`, access: fragment`NOT INDEXED`, matches };
}

/** The records that match, read by way of the filter that leaves the fewest. */
function selectMatches(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  query: GovernanceAuditSearchQuery,
) {
  // The index name is built from the column, so a column added to FILTER_COLUMNS needs an index
  // called `audit_index_by_` and its name. With INDEXED BY, SQLite refuses the statement if there
  // is none.
  const filters = Object.entries(FILTER_COLUMNS).flatMap(([name, column]): Filter[] => {
    const value = query[name as keyof typeof FILTER_COLUMNS];
    if (value === undefined) return [];
    const access = fragment`INDEXED BY ${sqlName(`audit_index_by_${column}`)}`;
    const condition = fragment`${sqlName(column)} = ${value}`;
    // Workspace and column are both in the named index, so counting needs no look at the table.
    const matches = fragment`SELECT 1 FROM audit_index ${access} WHERE workspace_id = ${workspaceId} AND ${condition}`;
    return [{ condition, access, matches }];
  });
  // Undefined for two reasons: no words were asked for, or none of them is a term. `findsNothing`
  // tells them apart below.
  const text = query.query === undefined ? undefined : textFilter(plane, workspaceId, query.query);
  if (text) filters.push(text);

  // Each count stops at the best one so far. With filters that match 9000, 300 and 40 records, the
  // first counts to 5000 and is passed over, the second is taken with 300, and the third with 40.
  // If none stays below FEW, `narrowest` remains undefined and the time index is used.
  let narrowest: Filter | undefined;
  let fewest = FEW;
  for (const filter of filters) {
    const [counted] = allRows(
      plane,
      fragment`SELECT count(*) AS total FROM (${filter.matches} LIMIT ${fewest})`,
    );
    if (Number(counted?.["total"]) >= fewest) continue;
    narrowest = filter;
    fewest = Number(counted?.["total"]);
  }

  // Nothing has these, or the words were only such as no record is found by.
  const findsNothing =
    query.traceId !== undefined ||
    (query.alertState ?? "NONE") !== "NONE" ||
    (query.query !== undefined && !text);
  // Times are compared as text, which works because they share one ISO format. The start belongs
  // to the period and the end doesn't. A bare `0` is false for each row, so page and counts both
  // come out empty.
  const conditions = [
    fragment`workspace_id = ${workspaceId}`,
    ...filters.map(({ condition }) => condition),
    ...(query.occurredFrom === undefined ? [] : [fragment`occurred_at >= ${query.occurredFrom}`]),
    ...(query.occurredUntil === undefined ? [] : [fragment`occurred_at < ${query.occurredUntil}`]),
    ...(findsNothing ? [fragment`0`] : []),
  ];
  // A filter with many matches is better met along the way: the time index yields the workspace's
  // records in the order that the page wants.
  const access = narrowest?.access ?? fragment`INDEXED BY audit_index_by_time`;
  const select = (columns: Fragment) =>
    fragment`SELECT ${columns} FROM audit_index ${access} WHERE ${joinFragments(conditions, " AND ")}`;
  // Daily totals know date, risk level and outcome but no other filter, so a filtered search
  // counts its matching rows with a total of 1 each. Both shapes have the same three columns, and
  // `summarize` needn't know which it gets.
  const isFiltered = filters.length > 0 || findsNothing;
  return {
    select,
    counts: isFiltered
      ? select(fragment`risk_level, outcome, 1 AS total`)
      : selectDailyCounts(workspaceId, query),
  };
}

/** Of all records in a period. Only its first and its last day have to be counted. */
function selectDailyCounts(
  workspaceId: string,
  { occurredFrom = "0000", occurredUntil = "~" }: GovernanceAuditSearchQuery,
): Fragment {
  // The defaults sort before and after any ISO date. From 2026-05-04T08:00:30Z until
  // 2026-05-06T12:00:00Z, the totals give May 5 whole, and rows are counted from 08:00:30 to the
  // end of May 4 and from the start of May 6 to noon. A `~` after the date sorts behind each time
  // of that day.
  const [first, last] = [occurredFrom.slice(0, 10), occurredUntil.slice(0, 10)];
  const between = (from: string, until: string) =>
    fragment`SELECT risk_level, outcome, 1 AS total FROM audit_index INDEXED BY audit_index_by_time
      WHERE workspace_id = ${workspaceId} AND occurred_at >= ${from} AND occurred_at < ${until}`;
  // Split as below, a period within one day would have its records counted by both ends.
  if (first === last) return between(occurredFrom, occurredUntil);
  return fragment`SELECT risk_level, outcome, total FROM audit_days
      WHERE workspace_id = ${workspaceId} AND date > ${first} AND date < ${last}
    UNION ALL ${between(occurredFrom, `${first}~`)} UNION ALL ${between(last, occurredUntil)}`;
}

const quoted = (values: readonly string[]) =>
  joinFragments(
    values.map((value) => fragment`${value}`),
    ", ",
  );

function summarize(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  counts: Fragment,
): GovernanceAuditSummary {
  // A sum over no rows is NULL, which `Number` turns into 0.
  const [totals = {}] = allRows(
    plane,
    fragment`SELECT sum(total) AS total,
        sum(total) FILTER (WHERE risk_level IN (${quoted(HIGH_RISK_LEVELS)})) AS risky,
        sum(total) FILTER (WHERE outcome IN (${quoted(UNSUCCESSFUL_OUTCOMES)})) AS unsuccessful
      FROM (${counts})`,
  );
  // Health is sampled from the workspace's newest records, whatever the search asks for.
  const health = plane.sql.get`SELECT count(*) AS samples, max(occurred_at) AS latest FROM (
    SELECT occurred_at FROM audit_index INDEXED BY audit_index_by_time
    WHERE workspace_id = ${workspaceId} ORDER BY occurred_at DESC LIMIT ${MAX_HEALTH_SAMPLES})`;
  const latest = health?.["latest"] as string | null;
  return {
    total: Number(totals["total"]),
    highRiskCount: Number(totals["risky"]),
    deniedOrFailedCount: Number(totals["unsuccessful"]),
    alertCount: 0,
    // A record is stored together with what it reports.
    ...(latest !== null && {
      latestIngestedAt: latest,
      latestOccurredAt: latest,
      ingestionLagP95Ms: 0,
      maxIngestionLagMs: 0,
    }),
    healthSampleCount: Number(health?.["samples"]),
    continuityStatus: "UNAVAILABLE",
    healthAsOf: new Date(plane.now()).toISOString(),
  };
}

/** Steps through an index from value to value, however many records have each. */
function distinctValues(plane: ControlPlane, { workspaceId }: WorkspaceScope, column: string): string[] {
  const name = sqlName(column);
  // The smallest value above the last one is a single seek in the index. With a, b, b, c the steps
  // are a, b, c and then NULL, which ends the recursion. One more value than can be offered is
  // read, to show that the list was cut.
  const next = (after: Fragment) =>
    fragment`SELECT min(${name}) FROM audit_index INDEXED BY ${sqlName(`audit_index_by_${column}`)}
      WHERE workspace_id = ${workspaceId} AND ${name} > ${after}`;
  return allRows(
    plane,
    fragment`WITH RECURSIVE found(value) AS (
        ${next(fragment`''`)} UNION ALL SELECT (${next(fragment`found.value`)}) FROM found WHERE value IS NOT NULL
      ) SELECT value FROM found WHERE value IS NOT NULL LIMIT ${MAX_AUDIT_FACETS + 1}`,
  ).map(({ value }) => value as string);
}

function readFacets(plane: ControlPlane, scope: WorkspaceScope): GovernanceAuditFacets {
  // The names on the left depend on the order of the columns in this list.
  const [actions = [], sources = [], targetTypes = [], actorIds = []] = [
    "action",
    "source_system",
    "target_type",
    "actor_id",
  ].map((column) => distinctValues(plane, scope, column));
  const offered = <Value>(values: readonly Value[]) => values.slice(0, MAX_AUDIT_FACETS);
  // An actor is named as in the latest record of theirs, so a changed name shows in its newer
  // form.
  const actors = offered(actorIds.filter(isUuid)).map((id) => {
    const row = plane.sql.get`SELECT data ->> '$.actorDisplayName' AS name FROM audit_records WHERE position =
      (SELECT max(position) FROM audit_index WHERE workspace_id = ${scope.workspaceId} AND actor_id = ${id})`;
    const name = row?.["name"];
    return { id, ...(typeof name === "string" && name !== "" && { displayName: name.slice(0, 100) }) };
  });
  return {
    actions: offered(actions),
    actors,
    sources: offered(sources),
    targetTypes: offered(targetTypes),
    truncated: [actions, sources, targetTypes, actorIds].some(({ length }) => length > MAX_AUDIT_FACETS),
  };
}

/**
 * The positions travel as one JSON parameter, however many there are. SQL promises no order for
 * the records found, so they are put in a map and picked in the order of the page.
 */
function readEntries(plane: ControlPlane, rows: readonly Row[]): EntryRecord[] {
  const positions = JSON.stringify(rows.map(({ position }) => position));
  const records = new Map(
    plane.sql.all`SELECT position, data FROM audit_records
      WHERE position IN (SELECT value FROM json_each(${positions}))`.map(({ position, data }) => [
      position,
      JSON.parse(data as string) as AuditRecord,
    ]),
  );
  return rows.flatMap(({ position }) => {
    const record = records.get(position ?? null);
    return record ? [toEntry(record)] : [];
  });
}

export function searchAudit(
  plane: ControlPlane,
  scope: WorkspaceScope,
  query: GovernanceAuditSearchQuery,
): Omit<GovernanceAuditPage, "items"> & { readonly items: readonly EntryRecord[] } {
  const { cursor, page = 1, limit = DEFAULT_AUDIT_PAGE_SIZE } = query;
  const { select, counts } = selectMatches(plane, scope, query);
  // Records of the same moment are told apart by `position`; without it a page could end among
  // equals and the cursor would have no definite place. Page 3 with a limit of 20 asks for an
  // offset of 40.
  const { items, nextCursor } = pageByCursor(
    plane,
    select(fragment`occurred_at, position`),
    { keys: ["occurred_at", "position"], descending: true },
    { cursor, limit, maxSize: MAX_AUDIT_ITEMS, offset: (page - 1) * limit },
  );
  return {
    items: readEntries(plane, items),
    ...(nextCursor !== undefined && { nextCursor }),
    hasMore: nextCursor !== undefined,
    summary: summarize(plane, scope, counts),
    facets: readFacets(plane, scope),
  };
}

export function readAuditEvent(
  plane: ControlPlane,
  scope: WorkspaceScope,
  eventId: string,
): AuditEventRecord {
  const record = auditTable.get(plane, scope, eventId.toLowerCase());
  // The stored text itself is fetched as well, since the fingerprint was taken from it; the parsed
  // record written out again could differ in form.
  const stored = plane.sql.get`SELECT data, fingerprint FROM audit_records JOIN audit_index USING (position)
    WHERE audit_records.workspace_id = ${record.workspaceId} AND id = ${record.id}`;
  const fingerprint = stored?.["fingerprint"] as string;
  // The actor moves into the principal chain, and run and approval into the correlation. An actor
  // without a valid id has been dropped by `toEntry` and appears as a service.
  const { actorId, actorDisplayName, ...entry } = toEntry(record);
  const { executor, payload, evidence = {} } = record;
  const { runId, approvalId, ...event } = entry;
  // An executor makes the actor the one on whose behalf it acted, and follows second in the chain.
  // The status is VALID as long as the stored text still hashes to the fingerprint kept in
  // `audit_index`.
  return {
    ...event,
    targetId: event.targetId || "-",
    sourceEventId: record.id,
    eventFingerprint: fingerprint,
    schemaVersion: 1,
    scopeType: "workspace",
    scopeId: record.workspaceId,
    principalChain: [
      actorId === undefined
        ? { type: "SERVICE", role: "SERVICE", raw: {} }
        : {
            id: actorId,
            ...(actorDisplayName !== undefined && { displayName: actorDisplayName }),
            type: "HUMAN",
            role: executor ? "ON_BEHALF_OF" : "ACTOR",
            raw: {},
          },
      ...(executor
        ? [
            {
              ...uuidOf("id", executor.id),
              ...(executor.displayName && { displayName: executor.displayName.slice(0, 100) }),
              type: executor.type,
              role: "EXECUTOR",
              raw: {},
            },
          ]
        : []),
    ],
    correlation: { ...(runId !== undefined && { runId }), ...(approvalId !== undefined && { approvalId }) },
    payloadType: event.targetType,
    payload,
    evidence,
    reliability: "TRANSACTIONAL",
    captureLevel: "BOUNDED",
    ingestionMode: "DIRECT",
    verificationStatus: fingerprintOf(stored?.["data"] as string) === fingerprint ? "VALID" : "INVALID",
  };
}
