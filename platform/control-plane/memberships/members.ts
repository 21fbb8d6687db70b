/*
 * Lists a workspace's members, page by page or all at once, and lets callers change a display
 * name, a gender or the identifiers by which outside systems know a person. Both directory
 * operations end in readDirectoryPage and both changes in writeMember, which gets the tag the
 * caller sent. The migrations build on each other: the view comes first, and self-entered phones
 * copy a column that the external identifiers add.
 */
import { workspaceOperations } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { ApiError, byName, controlPlaneModule } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { hasRole } from "../workspaces/membership.ts";
import { readDirectoryPage } from "./directory.ts";
import { findMember, holderOfEmployeeNumber, selectMembers, writeMember } from "./memberStore.ts";
import {
  externalIdentifiersMigration,
  membersViewMigration,
  selfEnteredPhonesMigration,
  structureMigration,
} from "./migrations.ts";

const {
  listWorkspaceMembersV1,
  listWorkspaceMemberDirectoryV1,
  querySelectedWorkspaceMemberDirectoryV1,
  changeOwnWorkspaceMemberDisplayNameV1,
  changeWorkspaceMemberExternalIdentifiersV1,
} = workspaceOperations;

/** What every member may read, and change about themselves. */
export const members = controlPlaneModule({
  name: "members",
  operations: {
    listWorkspaceMembersV1,
    listWorkspaceMemberDirectoryV1,
    querySelectedWorkspaceMemberDirectoryV1,
    changeOwnWorkspaceMemberDisplayNameV1,
    changeWorkspaceMemberExternalIdentifiersV1,
  },
  migrations: {
    "create-members-view": membersViewMigration,
    "add-external-identifiers": externalIdentifiersMigration,
    "add-structure": structureMigration,
    "add-self-entered-phones": selfEnteredPhonesMigration,
    "sort-without-accents": "UPDATE memberships SET sort_name = without_accents(sort_name)",
  },
  handlers: (plane) => {
    // Registered before a handler can run, so that SQL can call name_matches. SQLite has no
    // boolean type, hence the 1 or 0. Only the name is lower-cased here.
    plane.database.function("name_matches", { deterministic: true }, (name, query) =>
      Number(nameMatchesQuery(String(name).toLowerCase(), String(query))),
    );
    return {
      listWorkspaceMembersV1: (caller) =>
        selectMembers(plane, caller, fragment`ORDER BY sort_name, actor_id`),

      listWorkspaceMemberDirectoryV1: byName(listWorkspaceMemberDirectoryV1, (caller, request) => {
        // Flags and lists arrive as text. Only the exact word true sets a flag, and an empty
        // actorIds becomes undefined, since splitting it would give a list with one empty id.
        const { cursor, limit, page, query, role, organizationId, recentIds, supervisor, actorIds } = request;
        return readDirectoryPage(plane, caller, {
          cursor,
          limit,
          page,
          query,
          role,
          organizationId,
          recentIds,
          supervisorFor: supervisor,
          includeDescendants: request.includeDescendants === "true",
          unassignedOnly: request.unassignedOnly === "true",
          excludeSelf: request.excludeSelf === "true",
          actorIds: actorIds ? actorIds.split(",") : undefined,
        });
      }),

      querySelectedWorkspaceMemberDirectoryV1: (caller, _workspaceId, request) =>
        readDirectoryPage(plane, caller, request),

      changeWorkspaceMemberExternalIdentifiersV1: (caller, _workspaceId, actorId, tag, change) => {
        // What the request leaves out counts as cleared: a member with number 7 who sends only a
        // phone asks for null, so keepsNumber is false and they get a 403.
        const { employeeNumber = null, phoneNumber = null, gender } = change;
        const current = findMember(plane, caller, actorId);
        const keepsNumber = employeeNumber === (current?.employeeNumber ?? null);
        if (!(actorId === caller.actorId && keepsNumber) && !hasRole(caller.role, "ADMIN")) {
          throw new ApiError(403, "WORKSPACE_ROLE_DENIED");
        }
        // Skipped for an unchanged number, which would otherwise collide with its own holder.
        if (!keepsNumber && employeeNumber && holderOfEmployeeNumber(plane, caller, employeeNumber)) {
          throw new ApiError(409, "MEMBERSHIP_EMPLOYEE_NUMBER_TAKEN");
        }
        const write = { actorId, tag, eventType: "WorkspaceMemberExternalIdentifiersChanged" };
        const keepsPhone = phoneNumber === (current?.phoneNumber ?? null);
        // An administrator vouches for the number, so the mark is cleared with null. A member's
        // new number is marked as their own, and an unchanged one passes undefined, which claims
        // neither.
        const selfEnteredPhone = hasRole(caller.role, "ADMIN") ? null : keepsPhone ? undefined : phoneNumber;
        return writeMember(plane, caller, write, { employeeNumber, phoneNumber, selfEnteredPhone, gender });
      },

      changeOwnWorkspaceMemberDisplayNameV1: (caller, _workspaceId, tag, change) =>
        writeMember(
          plane,
          caller,
          { actorId: caller.actorId, tag, eventType: "WorkspaceMemberDisplayNameChanged" },
          change,
        ),
    };
  },
});
