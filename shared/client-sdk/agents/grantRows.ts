import type { PermissionGrant } from "./permissions.ts";

/** In canonical order. "READ" lets a subject both see and use the resource. */
export const GRANT_ACTIONS = ["READ", "MANAGE"] as const;
export type GrantAction = (typeof GRANT_ACTIONS)[number];

/** Each action of each target counts as one. */
export const MAX_GRANTS = 100;

export interface GrantTarget {
  readonly kind: PermissionGrant["subjectKind"];
  /** Empty for the workspace. */
  readonly id: string;
  /** Only for an organization. */
  readonly includeDescendants?: boolean;
}

export interface GrantRow {
  readonly key: number;
  readonly targets: readonly GrantTarget[];
  readonly actions: readonly GrantAction[];
}

export type GrantValidation = "valid" | "empty" | "workspace" | "duplicate" | "limit";

/** Without the flag, one row would hand an organization's own actions to those below it. */
const grantTargetKey = ({ kind, id, includeDescendants }: GrantTarget): string =>
  `${kind}:${id}:${includeDescendants !== false}`;

const targetOf = ({ subjectKind: kind, subjectId: id = "", includeDescendants }: PermissionGrant) =>
  kind === "ORGANIZATION" ? { kind, id, includeDescendants: includeDescendants !== false } : { kind, id };

/** One row for each target, in the order of first appearance. */
export function grantRowsFromPermissions(grants: readonly PermissionGrant[]): GrantRow[] {
  const allowed = grants.filter(({ effect }) => effect !== "DENY");
  const groups = Map.groupBy(allowed, (grant) => grantTargetKey(targetOf(grant)));
  return [...groups.values()].map((group, key) => {
    const held = new Set(group.map(({ action }) => (action === "USE" ? "READ" : action)));
    return {
      key,
      targets: group.slice(0, 1).map(targetOf),
      actions: GRANT_ACTIONS.filter((action) => held.has(action)),
    };
  });
}

export const permissionsFromGrantRows = (rows: readonly Omit<GrantRow, "key">[]): PermissionGrant[] =>
  rows.flatMap(({ targets, actions }) =>
    targets.flatMap(({ kind, id, ...reach }) =>
      actions.map((action) => ({
        effect: "ALLOW" as const,
        subjectKind: kind,
        ...(kind !== "WORKSPACE" && { subjectId: id }),
        ...reach,
        action,
      })),
    ),
  );

export function validateGrantRows(rows: readonly GrantRow[]): GrantValidation {
  const seen = new Set<string>();
  let total = 0;
  for (const { targets, actions } of rows) {
    if (targets.length === 0 || actions.length === 0) return "empty";
    const isSingleRead = targets.length === 1 && actions.length === 1 && actions[0] === "READ";
    if (!isSingleRead && targets.some(({ kind }) => kind === "WORKSPACE")) return "workspace";
    for (const target of targets) {
      if (target.kind !== "WORKSPACE" && target.id.trim() === "") return "empty";
      const key = grantTargetKey(target);
      if (seen.has(key)) return "duplicate";
      seen.add(key);
    }
    total += targets.length * actions.length;
    if (total > MAX_GRANTS) return "limit";
  }
  return "valid";
}

export const areGrantsValid = (grants: readonly PermissionGrant[]): boolean =>
  validateGrantRows(grantRowsFromPermissions(grants)) === "valid";

/** What each subject may do. Those that have lost everything are undefined. */
export type AccessBySubject = Readonly<Record<string, readonly PermissionGrant[] | undefined>>;

/** In one form, however the grants are stored. */
export const accessBySubject = (grants: readonly PermissionGrant[]): AccessBySubject =>
  Object.fromEntries(
    Map.groupBy(
      [
        ...permissionsFromGrantRows(grantRowsFromPermissions(grants)),
        ...grants.filter(({ effect }) => effect === "DENY"),
      ],
      ({ subjectKind, subjectId = "" }) => `${subjectKind}:${subjectId}`,
    ),
  );

export const grantsOfSubjects = (access: AccessBySubject): PermissionGrant[] =>
  Object.values(access).flatMap((grants = []) => grants);
