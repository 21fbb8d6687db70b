import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { maySeeOrchestrations, mayUseOrchestrations } from "./governance/policy.ts";
import { DEFINITION_NOT_FOUND, orchestrationTable, type StoredOrchestration } from "./store.ts";

/** Whether somebody may create and change orchestrations. */
export const canEdit = mayUseOrchestrations;

/** Every write begins with it. */
export function requireEditor(plane: ControlPlane, caller: WorkspaceCaller): void {
  if (!canEdit(plane, caller)) throw new ApiError(403, "ORCHESTRATION_ACCESS_DENIED");
}

/** Every read of lists and graphs begins with it. Templates and variables are open to all members. */
export function requireReader(plane: ControlPlane, caller: WorkspaceCaller): void {
  if (!maySeeOrchestrations(plane, caller)) throw new ApiError(403, "ORCHESTRATION_ACCESS_DENIED");
}

/** An orchestration in the trash can only be restored or purged. */
export function requirePresent(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
): StoredOrchestration {
  const record = orchestrationTable.get(plane, caller, id);
  if (record.deletedAt !== null) throw new ApiError(404, DEFINITION_NOT_FOUND);
  return record;
}
