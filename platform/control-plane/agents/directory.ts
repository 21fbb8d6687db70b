/*
 * Lists workers page by page, with the counts shown beside the filters. A query becomes SQL
 * fragments: those over tally columns serve both the counts and the worker rows, while text,
 * runtime and model can only be tested on the workers themselves. The ordinary path reads just one
 * page of workers. Grouping by squad instead loads all matching ids, orders them in memory and
 * then reads the workers of the page.
 */
import {
  NOT_SET,
  type DirectoryPage,
  type DirectoryQuery,
  type Page,
} from "@corvane/client-sdk/agents/directory.ts";
import type { AgentRecord, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize, type NumberedPageRequest } from "../storage/paging.ts";
import { hasRole } from "../workspaces/membership.ts";
import { categoryAndDescendants } from "./categories.ts";
import { grantedResourceIds } from "./permissions.ts";
import { organizationTree, squadAccess, type Member } from "./services.ts";
import { findWorker, foldText, selectWorkers, type Worker } from "./store.ts";
import { viewOf } from "./views.ts";

/**
 * Every value arrives as text, so flags are compared with "true" and numbers are parsed.
 */
type Query = { readonly [Key in keyof DirectoryQuery]?: string };

export function parsePaging(request: NumberedPageRequest) {
  // Zero falls back to the first page, since it would otherwise give a negative offset. Page 3
  // with 20 to a page starts at offset 40.
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  return { page, pageSize, offset: (page - 1) * pageSize };
}

/**
 * An empty result still has one page. 41 items with 20 to a page make 3.
 */
export const toPage = <Item>(
  items: readonly Item[],
  { page, pageSize, total }: Readonly<Record<"page" | "pageSize" | "total", number>>,
): Page<Item> => ({ items, page, pageSize, total, totalPages: Math.max(1, Math.ceil(total / pageSize)) });

export function pageOf<Item>(all: readonly Item[], request: NumberedPageRequest): Page<Item> {
  // A page beyond the end comes back without items but with the true total.
  const { offset, ...paging } = parsePaging(request);
  return toPage(all.slice(offset, offset + paging.pageSize), { ...paging, total: all.length });
}

/** Without a grant of their own. Like the filters but the text, it fits both workers and their tallies. */
const isOpenTo = ({ actorId, role }: Member) =>
  hasRole(role, "ADMIN") ? fragment`TRUE` : fragment`(shared > 0 OR owner_id = ${actorId})`;

/**
 * Looks up grants by worker id, so unlike isOpenTo it fits only the workers table.
 */
const isVisibleTo = (plane: ControlPlane, member: Member) =>
  fragment`(${isOpenTo(member)} OR id IN (${grantedResourceIds(plane, member)}))`;

/**
 * Without a kind, ifnull compares the column with itself and lets each kind through. withArchived
 * becomes 1 or 0, and 1 makes the lifecycle condition true for every row.
 */
export const listVisible = (
  plane: ControlPlane,
  member: Member,
  kind?: WorkerKind,
  withArchived = false,
): Worker[] =>
  selectWorkers(
    plane,
    fragment`workspace_id = ${member.workspaceId} AND ${isVisibleTo(plane, member)}
      AND kind = ifnull(${kind ?? null}, kind) AND (lifecycle = 'ACTIVE' OR ${Number(withArchived)})
      ORDER BY sort_name, position`,
  );

export function choose<Value>(choices: Readonly<Record<string, Value>>, key: string, field: string): Value {
  // The key comes from the request. A plain lookup would also find inherited names such as
  // "toString", so only own keys count.
  if (!Object.hasOwn(choices, key)) throw new ApiError(400, "REQUEST_INVALID", { field });
  return choices[key] as Value;
}

const ACTIVE = fragment`lifecycle = 'ACTIVE'`;
const AVAILABILITIES = { ALL: fragment`TRUE`, BUSY: fragment`busy`, ONLINE: fragment`NOT busy` };
/**
 * position settles ties, so that workers with equal names or run counts keep one order from page
 * to page.
 */
const ORDERS = {
  NAME: fragment`sort_name, position`,
  ACTIVITY: fragment`last_activity_at DESC, position DESC`,
  RUNS: fragment`run_count DESC, position DESC`,
};

/**
 * Each column is turned round, position included, so that the result is the exact mirror of
 * ORDERS.
 */
const REVERSED_ORDERS = {
  NAME: fragment`sort_name DESC, position DESC`,
  ACTIVITY: fragment`last_activity_at, position`,
  RUNS: fragment`run_count, position`,
};

/**
 * The ids travel as one JSON value, so the statement stays the same however many there are. An
 * empty list matches no row.
 */
const isAmong = (column: Fragment, ids: readonly string[]) =>
  fragment`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;

/**
 * Every condition here may use only the columns in TALLY_COLUMNS, because countVisible evaluates
 * the same fragment on tally rows. Anything else belongs in recordConditions.
 */
function filterOf(plane: ControlPlane, member: Member, query: Query): Fragment {
  const segments = {
    ALL: ACTIVE,
    MINE: fragment`${ACTIVE} AND owner_id = ${member.actorId}`,
    RUNNING: fragment`${ACTIVE} AND busy`,
    DISABLED: fragment`lifecycle = 'ARCHIVED'`,
  };
  const conditions = [
    choose(segments, query.segment || "ALL", "segment"),
    choose(AVAILABILITIES, query.availability || "ALL", "availability"),
  ];
  if (query.categoryId) {
    // Choosing a category also finds the workers in the categories below it.
    conditions.push(isAmong(fragment`category_id`, categoryAndDescendants(plane, member, query.categoryId)));
  }
  if (query.organizationId) {
    const id = query.organizationId.toLowerCase();
    // Without a tree service, or when it has no answer, the filter covers just the organization
    // itself.
    const tree = query.includeDescendants === "true" ? plane.services(organizationTree)[0] : undefined;
    conditions.push(isAmong(fragment`organization_id`, tree?.(member, id) ?? [id]));
  }
  return joinFragments(conditions, " AND ");
}

/** The conditions that the tallies can't answer. */
function recordConditions({ query = "", runtimeId, model }: Query): Fragment[] {
  const text = foldText(query);
  // IS also matches NULL, which = never does, so NOT_SET finds the workers that have no value at
  // this path. A missing value adds no condition.
  const isSetTo = (path: string, value: string | undefined) =>
    value ? [fragment`data ->> ${path} IS ${value === NOT_SET ? null : value}`] : [];
  return [
    ...(text === "" ? [] : [fragment`holds_words(data ->> 'searchText', ${text})`]),
    ...isSetTo("$.configuration.runtimeId", runtimeId),
    ...isSetTo("$.configuration.model", model),
  ];
}

const TALLY_COLUMNS = fragment`lifecycle, owner_id, busy, category_id, organization_id`;

/** The counts of what the member sees, from the tallies and the few workers that are granted to them alone. */
function countVisible(plane: ControlPlane, member: Member, ofKind: Fragment, filter: Fragment) {
  // The second half takes only granted workers that aren't open to the member anyway, so nobody is
  // counted twice. For an administrator isOpenTo is TRUE and that half is empty. The filter is
  // selected as a column rather than put in WHERE, because the segment, category and organization
  // counts must cover the rows it excludes too.
  const rows = allRows(
    plane,
    fragment`SELECT ${TALLY_COLUMNS}, amount, ${filter} AS matches FROM (
      SELECT ${TALLY_COLUMNS}, amount FROM worker_tallies WHERE ${ofKind} AND ${isOpenTo(member)}
      UNION ALL SELECT ${TALLY_COLUMNS}, 1 FROM (${grantedResourceIds(plane, member)}) CROSS JOIN workers ON id = resource_id
        WHERE ${ofKind} AND NOT ${isOpenTo(member)})`,
  );
  const counts = { ALL: 0, MINE: 0, RUNNING: 0, DISABLED: 0 };
  const categoryCounts: Record<string, number> = {};
  const organizationCounts: Record<string, number> = {};
  let total = 0;
  for (const row of rows) {
    const amount = Number(row["amount"]);
    const addTo = (byId: Record<string, number>, id: unknown) => {
      if (id !== "") byId[id as string] = (byId[id as string] ?? 0) + amount;
    };
    // Stands before archived rows are skipped, because the DISABLED segment matches exactly those.
    if (row["matches"] === 1) total += amount;
    // Archived workers count only as DISABLED and stay out of the other segments, the categories
    // and the organizations.
    if (row["lifecycle"] === "ARCHIVED") {
      counts.DISABLED += amount;
      continue;
    }
    counts.ALL += amount;
    if (row["owner_id"] === member.actorId) counts.MINE += amount;
    if (row["busy"] === 1) counts.RUNNING += amount;
    addTo(categoryCounts, row["category_id"]);
    addTo(organizationCounts, row["organization_id"]);
  }
  return { total, counts, categoryCounts, organizationCounts };
}

/** Each squad begins with its leader. */
function pageBySquad(plane: ControlPlane, member: Member, where: Fragment, order: Fragment, query: Query) {
  const ids = allRows(plane, fragment`SELECT id FROM workers WHERE ${where} ORDER BY ${order}`).map(
    (row) => row["id"] as string,
  );
  // Holds each worker's place in the requested order, and also tells which workers matched at all.
  const ranks = new Map(ids.map((id, rank) => [id, rank]));
  const squads = plane.services(squadAccess).flatMap((each) => each.list(member));
  const grouped = squads.flatMap(({ workerIds, ...squad }) => {
    // The leader gets -1 and so comes before rank 0. A leader ranked 5 with members ranked 0 and 2
    // gives leader, 0, 2.
    const rankOf = (id: string) => (id === squad.leaderId ? -1 : (ranks.get(id) ?? 0));
    // Drops squad members that the filters or the member's rights left out, so a squad may appear
    // without its leader. A worker in two squads gets a row in each, and the page total counts
    // rows, not workers.
    return workerIds
      .filter((id) => ranks.has(id))
      .sort((one, other) => rankOf(one) - rankOf(other))
      .map((id) => ({ id, squad }));
  });
  const inSquads = new Set(grouped.map(({ id }) => id));
  // Workers in no squad follow after the squads, and only under ALL.
  const others = ids.filter((id) => !inSquads.has(id)).map((id) => ({ id, squad: null }));
  const rows = {
    ALL: [...grouped, ...others],
    LEADER: grouped.filter(({ id, squad }) => id === squad.leaderId),
    MEMBER: grouped.filter(({ id, squad }) => id !== squad.leaderId),
  };
  const page = pageOf(choose(rows, query.squadRole || "ALL", "squadRole"), query);
  // Whole workers are read only here, for the ids on this page.
  return {
    ...page,
    items: page.items.map(({ id }) => viewOf(plane, member, findWorker(plane, member, id) as Worker)),
    itemSquads: page.items.map(({ squad }) => squad),
  };
}

export function queryDirectory(
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind,
  query: Query,
): DirectoryPage<AgentRecord> {
  const { offset, ...paging } = parsePaging(query);
  const ofKind = fragment`workspace_id = ${member.workspaceId} AND kind = ${kind}`;
  const filter = filterOf(plane, member, query);
  // The tallied total knows nothing of text, runtime or model, so it gets a name of its own until
  // it is clear whether it applies. The other counts ignore every filter in the query.
  const { total: tallied, ...counts } = countVisible(plane, member, ofKind, filter);
  const conditions = recordConditions(query);
  const where = joinFragments([ofKind, filter, isVisibleTo(plane, member), ...conditions], " AND ");
  const order = choose(query.reversed === "true" ? REVERSED_ORDERS : ORDERS, query.sort || "NAME", "sort");
  if (query.groupBySquad === "true") return { ...pageBySquad(plane, member, where, order, query), ...counts };
  // The tallies answer only when no condition needs the worker's own data. Otherwise the matching
  // workers are counted.
  const total =
    conditions.length === 0
      ? tallied
      : Number(allRows(plane, fragment`SELECT count(*) AS total FROM workers WHERE ${where}`)[0]?.["total"]);
  const found = selectWorkers(
    plane,
    fragment`${where} ORDER BY ${order} LIMIT ${paging.pageSize} OFFSET ${offset}`,
  );
  const items = found.map((worker) => viewOf(plane, member, worker));
  return { ...toPage(items, { ...paging, total }), ...counts };
}
