import { parse } from "@corvane/client-sdk/validation/parse.ts";
import {
  compact,
  count,
  emptyAsAbsent,
  line,
  list,
  normalizedUuid,
  uniqueBy,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { Organization } from "../../../shared/client-sdk/memberships/records.ts";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID } from "./errors.ts";

const MAX_ORGANIZATIONS = 2000;

const organizationsSchema = z.lazy(() => {
  const organization = z.strictObject({
    id: normalizedUuid,
    tenantId: normalizedUuid,
    managingWorkspaceId: normalizedUuid,
    name: line(160),
    description: withFallback(emptyAsAbsent(line(2000)), ""),
    parentId: emptyAsAbsent(normalizedUuid),
    version: count,
  });
  return list(compact(organization), MAX_ORGANIZATIONS).check(uniqueBy(({ id }) => id));
});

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
  const records = parse(organizationsSchema, values, MEMBERSHIP_INVALID);
  const found = records.map(({ tenantId: tenant, managingWorkspaceId: manager, ...organization }) => {
    if (tenant !== tenantId || manager !== workspaceId.toLowerCase()) throw new Error(MEMBERSHIP_INVALID);
    return organization;
  });
  const byId = new Map(found.map((organization) => [organization.id, organization]));
  if (found.some(({ parentId }) => parentId !== undefined && !byId.has(parentId))) {
    throw new Error(MEMBERSHIP_INVALID);
  }
  requireTree(byId);
  return found;
}
