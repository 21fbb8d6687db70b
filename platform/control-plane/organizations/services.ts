/*
 * Gives other modules the list, the name key and two lookups by id, so that they need not use the
 * organization table themselves.
 */
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { organizationTable } from "./organizationStore.ts";

export { listOrganizations, nameKey } from "./organizationStore.ts";

/**
 * The caller has to handle an organization that is not found.
 */
export const findOrganization = (plane: ControlPlane, scope: WorkspaceScope, id: string) =>
  organizationTable.find(plane, scope, id);

/** Throws "ORGANIZATION_NOT_FOUND". */
export const getOrganization = (plane: ControlPlane, scope: WorkspaceScope, id: string) =>
  organizationTable.get(plane, scope, id);
