import { isBoolean, isOneOf, isRecord, isString, isUuid, parseJson } from "../validation/values.ts";

export const RESOURCE_KINDS = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"] as const;
export type ResourceKind = (typeof RESOURCE_KINDS)[number];

const MAX_RECORDS = 500;

/** One action of one subject. */
export interface PermissionGrant {
  readonly effect: "ALLOW" | "DENY";
  readonly subjectKind: "WORKSPACE" | "MEMBER" | "ORGANIZATION";
  /** Absent for the workspace. */
  readonly subjectId?: string;
  /** For an organization. Only `false` leaves out the members of the organizations below it. */
  readonly includeDescendants?: boolean;
  /** A control plane may know more actions than the editor offers. */
  readonly action: string;
}

export const WORKSPACE_GRANT: PermissionGrant = { effect: "ALLOW", subjectKind: "WORKSPACE", action: "READ" };

/** The owner and the workspace's administrators need no grant. Viewers can only ever look. */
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
  if (!isRecord(value)) invalid();
  const { effect, subjectKind, subjectId, includeDescendants, action } = value;
  if (!isOneOf(effect, ["ALLOW", "DENY"] as const) || !isString(action) || action === "") invalid();
  if (subjectKind === "WORKSPACE") return subjectId ? invalid() : { effect, subjectKind, action };
  if (!isOneOf(subjectKind, ["MEMBER", "ORGANIZATION"] as const) || !isUuid(subjectId)) invalid();
  const grant = { effect, subjectKind, subjectId: subjectId.toLowerCase(), action };
  if (subjectKind === "MEMBER") return grant;
  if (!isBoolean(includeDescendants ?? true)) invalid();
  return { ...grant, includeDescendants: includeDescendants !== false };
}

/** Reads a list of grants, or its JSON text. Written without a schema, because the bridge bundles it. */
export function parseRuduzororPermissionGrants(value: unknown): readonly PermissionGrant[] {
  const entries = isString(value) ? parseJson(value) : value;
  if (!Array.isArray(entries) || entries.length > MAX_RECORDS) invalid();
  return entries.map(parseGrant);
}

export const parseRuduzororPermissionPolicy = (policy: PermissionPolicy): PermissionPolicy => ({
  ...policy,
  grants: parseRuduzororPermissionGrants(policy.grants),
});
