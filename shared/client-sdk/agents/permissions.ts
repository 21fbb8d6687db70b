import {
  hasOnlyKeys,
  isBoolean,
  isOneOf,
  isRecord,
  isString,
  isUuid,
  parseJson,
} from "../validation/values.ts";

export const RESOURCE_KINDS = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"] as const;
export type ResourceKind = (typeof RESOURCE_KINDS)[number];

/** Each includes those before it. */
export const PERMISSION_LEVELS = ["VIEW", "USE", "MANAGE"] as const;
export type PermissionLevel = (typeof PERMISSION_LEVELS)[number];

const MAX_GRANTS = 500;

export type PermissionGrant = { readonly level: PermissionLevel } & (
  | { readonly subjectType: "WORKSPACE" }
  | { readonly subjectType: "MEMBER"; readonly subjectId: string }
  | {
      readonly subjectType: "ORGANIZATION";
      readonly subjectId: string;
      /** Only `false` leaves out the members of the organizations below it. */
      readonly includeDescendants?: boolean;
    }
);

/** A list holds one grant for each subject. */
export const grantSubjectKey = (grant: PermissionGrant): string =>
  grant.subjectType === "WORKSPACE" ? "" : `${grant.subjectType}:${grant.subjectId}`;

/** The owner and the workspace's administrators need no grant. Viewers never get more than "VIEW". */
export interface PermissionPolicy {
  readonly kind: ResourceKind;
  readonly resourceId: string;
  readonly ownerId: string;
  /** 0 until the grants are first saved. */
  readonly version: number;
  readonly grants: readonly PermissionGrant[];
  readonly canManage: boolean;
}

function invalid(): never {
  throw new Error("RUDUZOROR_PERMISSION_GRANTS_INVALID");
}

function parseGrant(value: unknown): PermissionGrant {
  if (!isRecord(value) || !hasOnlyKeys(value, ["subjectType", "subjectId", "level", "includeDescendants"]))
    invalid();
  const { subjectType, subjectId, level, includeDescendants } = value;
  if (!isOneOf(level, PERMISSION_LEVELS)) invalid();
  if (subjectType === "ORGANIZATION") {
    if (!isUuid(subjectId) || !isBoolean(includeDescendants ?? true)) invalid();
    return {
      subjectType,
      subjectId: subjectId.toLowerCase(),
      level,
      includeDescendants: includeDescendants !== false,
    };
  }
  if (includeDescendants !== undefined) invalid();
  if (subjectType === "WORKSPACE" && subjectId === undefined) return { subjectType, level };
  if (subjectType !== "MEMBER" || !isUuid(subjectId)) invalid();
  return { subjectType, subjectId: subjectId.toLowerCase(), level };
}

/** Reads a list of grants, or its JSON text. Written without a schema, because the bridge bundles it. */
export function parseRuduzororPermissionGrants(value: unknown): readonly PermissionGrant[] {
  const entries = isString(value) ? parseJson(value) : value;
  if (!Array.isArray(entries) || entries.length > MAX_GRANTS) invalid();
  const grants = entries.map(parseGrant);
  const subjects = new Set(grants.map(grantSubjectKey));
  return subjects.size === grants.length ? grants : invalid();
}

export const parseRuduzororPermissionPolicy = (policy: PermissionPolicy): PermissionPolicy => ({
  ...policy,
  grants: parseRuduzororPermissionGrants(policy.grants),
});
