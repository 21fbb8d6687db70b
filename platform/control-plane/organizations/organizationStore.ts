import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import type { ControlPlane } from "../module.ts";
import { recordTable, type WorkspaceScope } from "../storage/records.ts";

/** As many as clients accept in a list. */
export const MAX_ORGANIZATIONS = 2000;

export const organizationTable = recordTable<{ name: string; description: string; parentId: string | null }>({
  name: "organizations",
  aggregateType: "organization",
  notFoundCode: "ORGANIZATION_NOT_FOUND",
});

/** Imports refer to organizations by name, so names are unique in a workspace whatever their case. */
export const nameKey = (name: string): string => name.toLowerCase();

export function toOrganization({
  id,
  name,
  description,
  parentId,
  version,
}: ReturnType<typeof organizationTable.get>): Organization {
  return { id, name, description, ...(parentId && { parentId }), version };
}

/** In the order of their creation. */
export const listOrganizations = (plane: ControlPlane, scope: WorkspaceScope): Organization[] =>
  organizationTable.list(plane, scope).map(toOrganization);
