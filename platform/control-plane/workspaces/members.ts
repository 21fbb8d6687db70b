import {
  workspaceOperations,
  type MemberRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { controlPlaneModule, requireVersion, type ControlPlane } from "../module.ts";
import { requireMembership, sortName } from "./membership.ts";

const { listWorkspaceMembersV1, listWorkspaceMemberDirectoryV1, changeOwnWorkspaceMemberDisplayNameV1 } =
  workspaceOperations;

const LARGEST_PAGE = 100;
const USUAL_PAGE = 20;

/** What members see of each other. */
const view = `
  CREATE VIEW members AS
  SELECT workspace_id, sort_name, actor_id AS actorId, display_name AS displayName, email, role, version,
    gender, avatar_preset AS avatarPreset, avatar_id AS avatarObjectId
  FROM memberships JOIN accounts ON id = actor_id`;

const memberOf = (row: Readonly<Record<string, unknown>>): MemberRecord => {
  const { workspace_id: _workspace, sort_name: _name, total: _total, ...member } = row;
  return member as unknown as MemberRecord;
};

const readMember = ({ sql }: ControlPlane, workspaceId: string, actorId: string) =>
  memberOf(sql.get`SELECT * FROM members WHERE workspace_id = ${workspaceId} AND actorId = ${actorId}` ?? {});

const atLeast = (minimum: number, text: string) => Math.max(minimum, Math.trunc(Number(text)) || 0);

export const members = controlPlaneModule({
  name: "members",
  operations: {
    listWorkspaceMembersV1,
    listWorkspaceMemberDirectoryV1,
    changeOwnWorkspaceMemberDisplayNameV1,
  },
  migrations: { "create-members-view": view },
  handlers: (plane) => {
    const { database, sql, transaction } = plane;
    database.function("name_matches", { deterministic: true }, (name, query) =>
      Number(nameMatchesQuery(String(name).toLowerCase(), String(query))),
    );
    return {
      listWorkspaceMembersV1: ({ workspaceId }) => {
        return sql.all`SELECT * FROM members WHERE workspace_id = ${workspaceId} ORDER BY sort_name, actorId`.map(
          memberOf,
        );
      },

      /** Nobody belongs to an organization yet, so a search in one finds nobody. */
      listWorkspaceMemberDirectoryV1: (
        caller,
        workspaceId,
        cursor,
        limit,
        query,
        role,
        organizationId,
        _includeDescendants,
        _unassignedOnly,
        page,
        _locale,
        actorIds,
        excludeSelf,
        recentIds,
        supervisor,
      ) => {
        const size = Math.min(atLeast(0, limit) || USUAL_PAGE, LARGEST_PAGE);
        const start = cursor === "" ? (atLeast(1, page) - 1) * size : atLeast(0, cursor);
        const text = query.trim().toLowerCase();
        const self = excludeSelf === "true" ? caller.actorId : "";
        const rows = sql.all`
          WITH found AS (
            SELECT * FROM members WHERE workspace_id = ${workspaceId} AND ${organizationId} = ''
              AND (${role} = '' OR role = ${role})
              AND (${actorIds} = '' OR instr(${actorIds}, actorId) > 0)
              AND actorId NOT IN (${self}, ${supervisor})
              AND (${text} = '' OR name_matches(displayName, ${text}) OR instr(email, ${text}) > 0))
          SELECT * FROM (SELECT count(*) AS total FROM found) LEFT JOIN (
            SELECT * FROM found
            ORDER BY instr(${recentIds}, actorId) = 0, instr(${recentIds}, actorId), sort_name, actorId
            LIMIT ${size} OFFSET ${start})`;
        const total = Number(rows[0]?.["total"] ?? 0);
        const items = rows.filter((row) => row["actorId"] !== null).map(memberOf);
        const end = start + items.length;
        return { items, total, ...(items.length > 0 && end < total && { nextCursor: String(end) }) };
      },

      changeOwnWorkspaceMemberDisplayNameV1: (caller, workspaceId, tag, { displayName }) => {
        return transaction(() => {
          requireVersion(tag, requireMembership(plane, caller, workspaceId).version);
          sql.run`UPDATE memberships
            SET display_name = ${displayName}, sort_name = ${sortName(displayName)}, version = version + 1
            WHERE workspace_id = ${workspaceId} AND actor_id = ${caller.actorId}`;
          return readMember(plane, workspaceId, caller.actorId);
        });
      },
    };
  },
});
