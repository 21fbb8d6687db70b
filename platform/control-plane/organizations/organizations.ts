/*
 * Answers the organization operations of a workspace, from listing to import. Creating and
 * updating both send their input through the same checks against the workspace's full list, so the
 * limit, the unique names and the parent links are enforced in one place before the table writes.
 * A delete first asks for children and for uses in other modules, and then detaches the members.
 * Results are reduced to the shared organization shape and completed with the caller's tenant and
 * workspace. Other modules can also ask this one for the ids of a subtree.
 */
import {
  organizationOperations,
  type OrganizationRecord,
} from "@corvane/client-sdk/controlPlane/operations/organizations.ts";
import { subtreeIds } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { Organization, OrganizationInput } from "@corvane/client-sdk/memberships/records.ts";
import { organizationTree } from "../agents/services.ts";
import { organizationUsers } from "../memberships/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { importOrganizations } from "./organizationImport.ts";
import {
  listOrganizations,
  MAX_ORGANIZATIONS,
  nameKey,
  organizationTable,
  toOrganization,
} from "./organizationStore.ts";

const toRecord = (
  { tenantId, workspaceId }: WorkspaceScope,
  organization: Organization,
): OrganizationRecord => ({
  ...organization,
  tenantId,
  managingWorkspaceId: workspaceId,
});

/** `id` is the organization that is being changed. */
function checkedFields(
  plane: ControlPlane,
  scope: WorkspaceScope,
  { name, description, parentId }: OrganizationInput,
  id?: string,
) {
  // One reading of the list serves the three checks below, so they judge the same state.
  const all = listOrganizations(plane, scope);
  // Only a create, which passes no id, is held to the limit. With 2000 organizations stored
  // another create fails, while changing one of them still works.
  if (!id && all.length >= MAX_ORGANIZATIONS) throw new ApiError(409, "ORGANIZATION_LIMIT_REACHED");
  // The organization's own row is skipped, so "Sales" can become "SALES", but not while another
  // organization is called "sales".
  if (all.some((each) => each.id !== id && nameKey(each.name) === nameKey(name)))
    throw new ApiError(409, "ORGANIZATION_NAME_TAKEN");
  // The parent must exist in this workspace and must not lie below the organization being changed.
  // If B is under A, making B the parent of A would close a loop that no longer hangs from any
  // root.
  if (
    parentId &&
    (!all.some((each) => each.id === parentId) || (id && subtreeIds(all, id).includes(parentId)))
  ) {
    throw new ApiError(409, "ORGANIZATION_PARENT_INVALID");
  }
  // Leaving out the parent stores null, so an update without one moves the organization to the top
  // level.
  return { name, description, parentId: parentId ?? null };
}

export const organizations = controlPlaneModule({
  name: "organizations",
  operations: organizationOperations,
  migrations: { "create-organizations": organizationTable.createTable() },
  provides: [
    provide(organizationTree, (plane) => (scope, id) => {
      const all = listOrganizations(plane, scope);
      // An id that is not in this workspace gives an empty list, not an error.
      return all.some((each) => each.id === id) ? subtreeIds(all, id) : [];
    }),
  ],
  audits: {
    createOrganizationV1: { action: "organization.created", targetType: "organization" },
    updateOrganizationV1: {
      action: "organization.updated",
      targetType: "organization",
      target: "organizationId",
      shows: ["name"],
      state: organizationTable.find,
    },
    deleteOrganizationV1: {
      action: "organization.deleted",
      targetType: "organization",
      target: "organizationId",
      // The request names only the id, so the name comes from the stored record and is undefined
      // if there is none.
      name: (plane, caller, id) => organizationTable.find(plane, caller, id)?.name,
      riskLevel: "MEDIUM",
    },
    commitOrganizationImportV1: { action: "organization.imported", targetType: "workspace" },
  },
  handlers: (plane) => ({
    listOrganizationsV1: (caller) => listOrganizations(plane, caller).map((each) => toRecord(caller, each)),

    createOrganizationV1(caller, _workspaceId, input) {
      const created = organizationTable.create(
        plane,
        caller,
        "OrganizationCreated",
        checkedFields(plane, caller, input),
      );
      return toRecord(caller, toOrganization(created));
    },

    updateOrganizationV1(caller, tag, id, _workspaceId, input) {
      const write = { id, tag, eventType: "OrganizationChanged" };
      // The checks are handed over as a function, so they run when the table asks for the fields
      // and not before the call.
      const changed = organizationTable.update(plane, caller, write, () =>
        checkedFields(plane, caller, input, id),
      );
      return toRecord(caller, toOrganization(changed));
    },

    deleteOrganizationV1: (caller, tag, id, workspaceId) =>
      plane.transaction(() => {
        if (organizationTable.count(plane, caller, { where: { parentId: id } }) > 0)
          throw new ApiError(409, "ORGANIZATION_HAS_CHILDREN");
        // Modules that refer to organizations register a function here, and a single one answering
        // true stops the delete.
        if (plane.services(organizationUsers).some((uses) => uses(caller, id)))
          throw new ApiError(409, "ORGANIZATION_IN_USE");
        organizationTable.remove(plane, caller, { id, tag, eventType: "OrganizationDeleted" });
        // Members do not block the delete. They lose their organization in the same transaction,
        // and the higher version, say 4 after 3, makes copies read earlier recognizable as stale.
        plane.sql.run`UPDATE memberships SET organization_id = NULL, version = version + 1
          WHERE workspace_id = ${workspaceId} AND organization_id = ${id}`;
      }),

    previewOrganizationImportV1: (caller, _workspaceId, input) =>
      importOrganizations(plane, caller, input, "preview"),
    // A commit that fails part way rolls back what it has written. The preview above runs the same
    // import code without a transaction.
    commitOrganizationImportV1: (caller, _workspaceId, input) =>
      plane.transaction(() => importOrganizations(plane, caller, input, "commit")),
  }),
});
