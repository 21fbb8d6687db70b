import { hasExactKeys, isIdentifier, isRecord } from "../validation/values.ts";

/** Whose workbench data something is: the unit by which all of it is kept apart. */
export interface WorkbenchOwnerScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

const keys = ["tenantId", "workspaceId", "actorId"] as const;

export function isWorkbenchOwnerScope(value: unknown): value is WorkbenchOwnerScope {
  return isRecord(value) && hasExactKeys(value, keys) && keys.every((key) => isIdentifier(value[key]));
}

/** Without whatever else the value has. The order of the keys stands in stored files. */
export const ownerScope = ({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): WorkbenchOwnerScope => ({
  tenantId,
  workspaceId,
  actorId,
});

/** A missing owner is the same as nobody. */
export function sameWorkbenchOwner(
  one: WorkbenchOwnerScope | null | undefined,
  other: WorkbenchOwnerScope | null | undefined,
): boolean {
  return !!one && !!other && keys.every((key) => one[key] === other[key]);
}

/** Names the owner's directories and stands in stored files, so it must stay as it is for ever. */
export const workbenchOwnerKey = (owner: WorkbenchOwnerScope): string =>
  JSON.stringify(keys.map((key) => owner[key]));
