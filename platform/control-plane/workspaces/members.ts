/*
 * Lists and searches a workspace's members and changes a member's name, numbers and gender. Reads
 * go through the view "members", which joins memberships with accounts, and memberOf shapes its
 * rows for the client. Writes go to the memberships table by way of writeVersioned, with the
 * caller's tag and the current version, and then read the member again through the view. A field
 * that clients should see therefore has to be in the view as well as in the table.
 */
import {
  workspaceOperations,
  type MemberRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { writeVersioned } from "../storage/versioned.ts";
import { fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize, sliceRows } from "../storage/paging.ts";
import { hasRole, memberEvent, requireMembership, sortName } from "./membership.ts";

const {
  listWorkspaceMembersV1,
  listWorkspaceMemberDirectoryV1,
  changeOwnWorkspaceMemberDisplayNameV1,
  changeWorkspaceMemberExternalIdentifiersV1,
} = workspaceOperations;

/** What members see of each other. */
const view = `
  CREATE VIEW members AS
  SELECT workspace_id, sort_name, actor_id AS actorId, display_name AS displayName, email, role, version,
    gender, avatar_preset AS avatarPreset, avatar_id AS avatarObjectId
  FROM memberships JOIN accounts ON id = actor_id`;

/**
 * SQLite can't alter a view, so it is dropped and made anew with the two columns. Existing members
 * have NULL in both.
 */
const externalIdentifiersMigration = `
  ALTER TABLE memberships ADD COLUMN employee_number TEXT;
  ALTER TABLE memberships ADD COLUMN phone_number TEXT;
  DROP VIEW members;
  CREATE VIEW members AS
  SELECT workspace_id, sort_name, actor_id AS actorId, display_name AS displayName, email, role, version,
    gender, avatar_preset AS avatarPreset, avatar_id AS avatarObjectId,
    employee_number AS employeeNumber, phone_number AS phoneNumber
  FROM memberships JOIN accounts ON id = actor_id`;

/**
 * Leaves out the two columns that serve for filtering and sorting. A number that is NULL is left
 * out too, so clients see an absent field and not a null.
 */
const memberOf = (row: Readonly<Record<string, unknown>>): MemberRecord => {
  const { workspace_id: _workspace, sort_name: _name, employeeNumber, phoneNumber, ...member } = row;
  return {
    ...member,
    ...(employeeNumber !== null && { employeeNumber }),
    ...(phoneNumber !== null && { phoneNumber }),
  } as unknown as MemberRecord;
};

/**
 * Doesn't throw for a non-member: the empty row gives a record whose actorId is undefined. Callers
 * have to check that or make sure of the membership first.
 */
const readMember = ({ sql }: ControlPlane, workspaceId: string, actorId: string) =>
  memberOf(sql.get`SELECT * FROM members WHERE workspace_id = ${workspaceId} AND actorId = ${actorId}` ?? {});

export const members = controlPlaneModule({
  name: "members",
  operations: {
    listWorkspaceMembersV1,
    listWorkspaceMemberDirectoryV1,
    changeOwnWorkspaceMemberDisplayNameV1,
    changeWorkspaceMemberExternalIdentifiersV1,
  },
  migrations: { "create-members-view": view, "add-external-identifiers": externalIdentifiersMigration },
  handlers: (plane) => {
    const { database, sql } = plane;
    // Lets the directory's SQL use the name search of the localization package. The name is put in
    // lower case here, the query by the handler. SQLite has no booleans, hence Number.
    database.function("name_matches", { deterministic: true }, (name, query) =>
      Number(nameMatchesQuery(String(name).toLowerCase(), String(query))),
    );
    return {
      // The actor's id settles the order of members whose names sort alike.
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
        const size = parsePageSize(limit);
        // A cursor is a row offset and wins over a page number. Pages count from 1, and 0 means
        // the first: with size 3, page 2 starts at row 3 and page 0 at row 0.
        const start =
          cursor === "" ? ((parseCount(page, "page") || 1) - 1) * size : parseCount(cursor, "cursor");
        const text = query.trim().toLowerCase();
        const self = excludeSelf === "true" ? caller.actorId : "";
        // A filter that is empty lets everybody through. Recent members come first, in the order
        // of their list: for "b,a", instr gives b 1 and a 3, while c gets 0, for which "= 0" is
        // true and sorts last. The others follow by name.
        const found = fragment`SELECT * FROM members WHERE workspace_id = ${workspaceId} AND ${organizationId} = ''
            AND (${role} = '' OR role = ${role})
            AND (${actorIds} = '' OR instr(${actorIds}, actorId) > 0)
            AND actorId NOT IN (${self}, ${supervisor})
            AND (${text} = '' OR name_matches(displayName, ${text}) OR instr(email, ${text}) > 0)
          ORDER BY instr(${recentIds}, actorId) = 0, instr(${recentIds}, actorId), sort_name, actorId`;
        const { items: rows, total } = sliceRows(plane, found, start, size);
        const items = rows.map(memberOf);
        const end = start + items.length;
        // With 5 found and size 3, the first page ends at 3 and gives the cursor "3"; the second
        // ends at 5 and gives none. An empty page gives none either, so a client can't go round in
        // circles.
        return { items, total, ...(items.length > 0 && end < total && { nextCursor: String(end) }) };
      },

      changeWorkspaceMemberExternalIdentifiersV1: (caller, workspaceId, actorId, tag, change) => {
        const { employeeNumber, phoneNumber, gender } = change;
        const current = readMember(plane, workspaceId, actorId);
        // Members may change their own phone number and gender while the employee number stays as
        // it is. Leaving it out counts as a change if one is stored: undefined isn't "E7", so that
        // takes an administrator.
        const isOwnChange = actorId === caller.actorId && employeeNumber === current.employeeNumber;
        // Comes before the check for existence, so somebody without the role gets the same 403 for
        // a stranger's id as for a colleague's.
        if (!isOwnChange && !hasRole(caller.role, "ADMIN")) throw new ApiError(403, "WORKSPACE_ROLE_DENIED");
        if (current.actorId !== actorId) throw new ApiError(404, "WORKSPACE_MEMBER_NOT_FOUND");
        const write = {
          ...memberEvent("WorkspaceMemberExternalIdentifiersChanged", actorId),
          tag,
          currentVersion: () => current.version,
        };
        return writeVersioned(plane, caller, write, (version) => {
          // Numbers that are left out are cleared, as the change replaces both. A gender that is
          // left out stays, since ifnull falls back to the stored one.
          sql.run`UPDATE memberships
            SET employee_number = ${employeeNumber ?? null}, phone_number = ${phoneNumber ?? null},
              gender = ifnull(${gender ?? null}, gender), version = ${version}
            WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
          return readMember(plane, workspaceId, actorId);
        });
      },

      changeOwnWorkspaceMemberDisplayNameV1: (caller, workspaceId, tag, { displayName }) => {
        const write = {
          ...memberEvent("WorkspaceMemberDisplayNameChanged", caller.actorId),
          tag,
          // Throws if the caller is no longer a member, so the write below has a row to change.
          currentVersion: () => requireMembership(plane, caller, workspaceId).version,
        };
        return writeVersioned(plane, caller, write, (version) => {
          // sort_name is derived from the name and has to change with it, or lists would keep the
          // member in the old place.
          sql.run`UPDATE memberships
            SET display_name = ${displayName}, sort_name = ${sortName(displayName)}, version = ${version}
            WHERE workspace_id = ${workspaceId} AND actor_id = ${caller.actorId}`;
          return readMember(plane, workspaceId, caller.actorId);
        });
      },
    };
  },
});
