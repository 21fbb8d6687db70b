import type { PermissionGrant } from "./permissions.ts";

export interface PermissionValue {
  readonly grants: readonly PermissionGrant[];
  /** The organization whose grant the form added by itself, and may take back. */
  readonly automaticOrganizationId?: string;
}

const concerns = (grant: PermissionGrant, organizationId: string | undefined) =>
  grant.subjectKind === "ORGANIZATION" && grant.subjectId === organizationId;

const termsOf = (grants: readonly PermissionGrant[], organizationId: string) =>
  grants
    .filter((grant) => concerns(grant, organizationId))
    .map(({ action, effect, includeDescendants }) => `${action}:${effect}:${includeDescendants !== false}`);

/** An automatic grant that the user edits becomes their own. */
export function carryAutomaticOrganization(
  previous: PermissionValue | undefined,
  grants: readonly PermissionGrant[],
): PermissionValue {
  if (previous?.automaticOrganizationId === undefined) return { grants };
  const { automaticOrganizationId } = previous;
  const before = termsOf(previous.grants, automaticOrganizationId);
  const after = termsOf(grants, automaticOrganizationId);
  const isUnchanged = before.length === after.length && before.every((terms) => after.includes(terms));
  return isUnchanged ? { grants, automaticOrganizationId } : { grants };
}

/** Lets the organization that a new worker joins use it, in place of the one that was chosen before. */
export function withAutomaticOrganization(
  value: PermissionValue,
  organizationId: string | undefined,
): PermissionValue {
  const grants = value.grants.filter((grant) => !concerns(grant, value.automaticOrganizationId));
  if (organizationId === undefined || grants.some((grant) => concerns(grant, organizationId)))
    return { grants };
  return {
    grants: [
      ...grants,
      {
        effect: "ALLOW",
        subjectKind: "ORGANIZATION",
        subjectId: organizationId,
        action: "READ",
        includeDescendants: true,
      },
    ],
    automaticOrganizationId: organizationId,
  };
}
