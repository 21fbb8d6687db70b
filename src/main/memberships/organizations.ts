import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { Organization } from "../../shared/memberships/types.ts";
import type { MembershipContext } from "./context.ts";
import { line, list, optional, recordOfOnly, refuse, that, uuid } from "./fields.ts";

const MAXIMUM_ORGANIZATIONS = 2000;

const organizations = list(
  recordOfOnly({
    id: uuid,
    tenantId: uuid,
    managingWorkspaceId: uuid,
    name: line(160),
    description: (value) => optional(line(2000))(value) ?? "",
    parentId: optional(uuid),
    version: that(isCount),
  }),
  MAXIMUM_ORGANIZATIONS,
);

/** Fails unless the way up from each organization ends at the top. */
function requireTree(byId: ReadonlyMap<string, Organization>): void {
  for (const { id } of byId.values()) {
    const seen = new Set<string>();
    for (let next: string | undefined = id; next !== undefined; next = byId.get(next)?.parentId) {
      if (seen.has(next)) throw new Error("DESKTOP_ORGANIZATION_PARENT_INVALID");
      seen.add(next);
    }
  }
}

/** All organizations that the workspace manages. */
export function parseOrganizations(
  values: unknown,
  { tenantId, workspaceId }: MembershipContext,
): readonly Organization[] {
  const found = organizations(values).map(({ tenantId: tenant, managingWorkspaceId: manager, ...rest }) =>
    tenant === tenantId && manager === workspaceId.toLowerCase() ? rest : refuse(),
  );
  const byId = new Map(found.map((organization) => [organization.id, organization]));
  const isWhole = found.every(({ parentId }) => parentId === undefined || byId.has(parentId));
  if (!isWhole || byId.size !== found.length) refuse();
  requireTree(byId);
  return found;
}
