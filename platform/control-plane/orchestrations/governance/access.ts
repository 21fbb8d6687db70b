/*
 * Decides who may use an orchestration, and stores that choice with a version of its own. An
 * orchestration without a stored choice is open to the whole workspace. Those who can manage it
 * pass every check, whatever the choice says. Changes are checked against the version the caller
 * has seen, written and audited in one transaction.
 */
import type { OrchestrationUsageAccess } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import { recordAudit } from "../../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { field, type WorkspaceScope } from "../../storage/records.ts";
import { findAppearance, namesOf } from "../../workspaces/membership.ts";
import { requirePresent } from "../access.ts";
import { VERSION_CONFLICT, type StoredOrchestration } from "../store.ts";
import { isAdministrator } from "./policy.ts";
import { usageAccessTable } from "./store.ts";

/**
 * Version 0 is what the first change has to expect, as nothing is stored yet.
 */
const OPEN = { scope: "WORKSPACE", memberIds: [], version: 0 } as const;

/**
 * Having created it isn't enough for someone who is just a viewer by now.
 */
const canManage = (caller: WorkspaceCaller, { createdBy }: StoredOrchestration) =>
  isAdministrator(caller) || (createdBy === caller.actorId && caller.role !== "VIEWER");

export function isUsable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestration: StoredOrchestration,
): boolean {
  if (canManage(caller, orchestration)) return true;
  // The fallback's empty list has a type that allows no search for a text, hence the cast below. A
  // scope other than these two leaves the orchestration to those who manage it.
  const { scope, memberIds } = usageAccessTable.find(plane, caller, orchestration.id) ?? OPEN;
  return (
    scope === "WORKSPACE" ||
    (scope === "SPECIFIED" && (memberIds as readonly string[]).includes(caller.actorId))
  );
}

/** Every start of an orchestration, and every call of it by another, begins with it. */
export function requireUsable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestration: StoredOrchestration,
): void {
  if (!isUsable(plane, caller, orchestration)) throw new ApiError(403, "ORCHESTRATION_USAGE_DENIED");
}

export function usageAccess(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
): OrchestrationUsageAccess {
  const orchestration = requirePresent(plane, caller, id);
  const { scope, memberIds, version } = usageAccessTable.find(plane, caller, id) ?? OPEN;
  return { scope, memberIds, version, canManage: canManage(caller, orchestration) };
}

export function updateUsageAccess(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  {
    expectedVersion,
    ...access
  }: Pick<OrchestrationUsageAccess, "scope" | "memberIds"> & { readonly expectedVersion: number },
): OrchestrationUsageAccess {
  // The audit entry shows names in place of member ids.
  const describe = ({ scope, memberIds }: Pick<OrchestrationUsageAccess, "scope" | "memberIds">) => ({
    scope,
    members: namesOf(plane, caller, memberIds),
  });
  return plane.transaction(() => {
    const orchestration = requirePresent(plane, caller, id);
    if (!canManage(caller, orchestration)) throw new ApiError(403, "ORCHESTRATION_ACCESS_DENIED");
    const stored = usageAccessTable.find(plane, caller, id);
    if ((stored?.version ?? 0) !== expectedVersion) throw new ApiError(409, VERSION_CONFLICT);
    // Just the members who are new to the list are looked up, so one who has left since doesn't
    // block a change. With a and b stored and b and c sent, c alone is checked.
    const strangers = access.memberIds.filter(
      (member) =>
        !stored?.memberIds.includes(member) &&
        findAppearance(plane, caller.workspaceId, member) === undefined,
    );
    if (strangers.length > 0)
      throw new ApiError(422, "ORCHESTRATION_ACCESS_MEMBER_INVALID", { memberIds: strangers });
    const eventType = "OrchestrationUsageAccessChanged";
    // The version was compared above, so the update needs no tag.
    if (stored) usageAccessTable.update(plane, caller, { id, tag: null, eventType }, access);
    else usageAccessTable.create(plane, caller, eventType, access, id);
    recordAudit(plane, caller, {
      action: "orchestration.usage-access-changed",
      targetType: "orchestration",
      targetId: id,
      targetDisplayName: orchestration.name,
      changes: changedValues(describe(stored ?? OPEN), describe(access)),
    });
    // Read again for the version after the write, which the next change has to expect.
    return usageAccess(plane, caller, id);
  });
}

/**
 * The scope stays as it is: when the last listed member goes, the orchestration is left to those
 * who manage it, not opened to all.
 */
export function withdrawUsageAccess(plane: ControlPlane, scope: WorkspaceScope, actorId: string): void {
  // Searches the stored list as text to narrow down the records; the exact comparison below
  // decides which id is taken out.
  const filter = fragment`instr(${field("memberIds")}, ${actorId}) > 0`;
  for (const { id, memberIds } of usageAccessTable.list(plane, scope, { filter }))
    usageAccessTable.update(
      plane,
      scope,
      { id, tag: null, eventType: "OrchestrationUsageAccessChanged" },
      { memberIds: memberIds.filter((member) => member !== actorId) },
    );
}
