/*
 * Reads one page of the member directory along with its total and the workspace's counts. Filters
 * by role and organization can be totalled from ready tallies; as soon as a personal condition is
 * present, the members themselves are counted. One list of conditions serves both the page and
 * that count, which keeps them in agreement. The counts by role and organization ignore the
 * filters and cover the whole workspace.
 */
import type { MemberDirectoryPage } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { subtreeIds } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { MemberCounts } from "@corvane/client-sdk/memberships/records.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { listOrganizations } from "../organizations/services.ts";
import { allRows, fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import { memberSource, selectMembers } from "./memberStore.ts";

export interface DirectoryRequest {
  readonly cursor?: string;
  readonly limit: string | number;
  readonly page: string | number;
  readonly query: string;
  readonly recentIds: string;
  readonly role?: string;
  readonly organizationId?: string | undefined;
  readonly includeDescendants?: boolean | undefined;
  readonly unassignedOnly?: boolean;
  readonly excludeSelf?: boolean;
  readonly actorIds?: readonly string[] | undefined;
  readonly supervisorFor?: string;
}

/**
 * Binds the whole list as one JSON parameter, whatever its length. An empty list matches nobody.
 */
const among = (values: readonly string[]) =>
  fragment`(SELECT value FROM json_each(${JSON.stringify(values)}))`;

const readTallies = ({ sql }: ControlPlane, workspaceId: string) =>
  sql.all`SELECT organization_id AS organizationId, role, amount FROM member_tallies
    WHERE workspace_id = ${workspaceId} AND amount > 0` as unknown as readonly {
    readonly organizationId: string;
    readonly role: string;
    readonly amount: number;
  }[];

/**
 * Three VIEWERs and one OWNER in organization A plus two VIEWERs in none give VIEWER 5, OWNER 1
 * and A 4: members without an organization count by role only.
 */
function toCounts(tallies: ReturnType<typeof readTallies>): MemberCounts {
  const [byOrganization, byRole]: [Record<string, number>, Record<string, number>] = [{}, {}];
  for (const { organizationId, role, amount } of tallies) {
    byRole[role] = (byRole[role] ?? 0) + amount;
    if (organizationId) byOrganization[organizationId] = (byOrganization[organizationId] ?? 0) + amount;
  }
  return { byOrganization, byRole };
}

/** The conditions that tallies can't count. */
function personalConditions(
  { actorId, workspaceId }: WorkspaceCaller,
  request: DirectoryRequest,
): Fragment[] {
  const text = request.query.trim().toLowerCase();
  const conditions = [];
  if (request.actorIds) conditions.push(fragment`actor_id IN ${among(request.actorIds)}`);
  if (request.excludeSelf) conditions.push(fragment`actor_id <> ${actorId}`);
  // Leaves out the member and everybody below them, whose choice as supervisor would close a
  // circle. UNION drops repeated ids, so the recursion ends even if the data holds a circle.
  if (request.supervisorFor) {
    conditions.push(fragment`actor_id NOT IN (
      WITH RECURSIVE below (id) AS (
        SELECT ${request.supervisorFor}
        UNION SELECT report.actor_id FROM below JOIN memberships AS report
          ON report.workspace_id = ${workspaceId} AND report.supervisor_id = below.id)
      SELECT id FROM below)`);
  }
  // A query of blanks adds no condition, which leaves the tallies usable.
  if (text) {
    conditions.push(fragment`(instr(email, ${text}) OR instr(lower(employee_number), ${text})
      OR name_matches(display_name, ${text}))`);
  }
  return conditions;
}

export function readDirectoryPage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: DirectoryRequest,
): MemberDirectoryPage {
  const { role, organizationId, recentIds } = request;
  const size = parsePageSize(request.limit);
  // The cursor is a plain offset and wins over the page. Page 3 with size 20 starts at 40; page 0
  // counts as page 1.
  const start = request.cursor
    ? parseCount(request.cursor, "cursor")
    : ((parseCount(request.page, "page") || 1) - 1) * size;
  // unassignedOnly wins over a chosen organization.
  let organizationIds = request.unassignedOnly ? [""] : undefined;
  if (organizationId && !organizationIds) {
    organizationIds = request.includeDescendants
      ? subtreeIds(listOrganizations(plane, caller), organizationId)
      : [organizationId];
  }
  const personal = personalConditions(caller, request);
  const conditions = [
    ...(role ? [fragment`role = ${role}`] : []),
    ...(organizationIds ? [fragment`ifnull(organization_id, '') IN ${among(organizationIds)}`] : []),
    ...personal,
  ];
  const where = joinFragments(
    conditions.map((condition) => fragment`AND ${condition}`),
    " ",
  );
  const tallies = readTallies(plane, caller.workspaceId);
  const within = organizationIds && new Set(organizationIds);
  // Without an organization filter within is undefined, and comparing with false lets every tally
  // through.
  const total =
    personal.length > 0
      ? Number(
          allRows(
            plane,
            fragment`SELECT count(*) AS total FROM ${memberSource} WHERE workspace_id = ${caller.workspaceId} ${where}`,
          )[0]?.["total"],
        )
      : tallies
          .filter((tally) => (!role || tally.role === role) && within?.has(tally.organizationId) !== false)
          .reduce((sum, { amount }) => sum + amount, 0);
  // Members named in recentIds come first, in the order they have there: in "b7,c2" they are found
  // at 1 and 4. All others give 0 and sort behind.
  const recentFirst = recentIds
    ? fragment`instr(${recentIds}, actor_id) = 0, instr(${recentIds}, actor_id),`
    : fragment``;
  // With a few ids, "+" keeps SQLite from walking the whole name index to find them.
  const byName = request.actorIds ? fragment`+sort_name` : fragment`sort_name`;
  // actor_id settles equal names, so that pages cut by offset neither repeat nor skip members.
  const items = selectMembers(
    plane,
    caller,
    fragment`${where} ORDER BY ${recentFirst} ${byName}, actor_id LIMIT ${size} OFFSET ${start}`,
  );
  // Of 45 members, a page of 20 from 20 on gives the cursor "40"; the next ends at 45 and gives
  // none.
  const end = start + items.length;
  return {
    items,
    total,
    counts: toCounts(tallies),
    ...(items.length > 0 && end < total && { nextCursor: String(end) }),
  };
}
