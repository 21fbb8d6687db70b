/*
 * Holds the rules that the other trigger modules share. Changes pass a chain of checks, from the
 * editor's right through the webhook policy to the version tag, and get back the trigger as stored
 * before the change. Beside that it tells what keeps an orchestration from starting, keeps the
 * state of the last firing apart from the trigger's own row, and writes audit records.
 */
import { recordAudit, type AuditDetails } from "../../../governance/services.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../../../module.ts";
import type { WorkspaceScope } from "../../../storage/records.ts";
import type { Trigger } from "../../../triggers/services.ts";
import { requireEditor } from "../../access.ts";
import { DEFINITION_NOT_FOUND, orchestrationTable, type StoredOrchestration } from "../../store.ts";
import { isAdministrator, workspacePolicy } from "../policy.ts";
import { triggerStateTable, triggerTable, type StoredTrigger, type TriggerState } from "../store.ts";

/** One trigger: who answers for it and who may change it, what keeps it from starting, and what it did last. */

export const TRIGGER_TYPE = "orchestration";
export const WEBHOOK_PATH = "/v1/orchestration-webhooks";
export const ORCHESTRATION_DISABLED = "ORCHESTRATION_DISABLED";

/**
 * The identity under which the trigger service knows a trigger. It takes any record with an id and
 * a workspace scope, and drops the rest.
 */
export const triggerOf = ({
  id,
  tenantId,
  workspaceId,
}: WorkspaceScope & { readonly id: string }): Trigger => ({
  tenantId,
  workspaceId,
  type: TRIGGER_TYPE,
  id,
});

/**
 * Pass the row from before a change to reach the former owner, and the new row for the present
 * one.
 */
export const ownerOf = ({ runAsActorId: actorId, tenantId, workspaceId }: StoredTrigger) => ({
  actorId,
  tenantId,
  workspaceId,
});

/**
 * The policy limits webhooks only; for other types this is always true. Where the scope is neither
 * CREATORS nor SPECIFIED, only administrators may configure them. The creator meant is that of the
 * orchestration, not of the trigger.
 */
export function isConfigurator(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  type: string,
  { createdBy }: Pick<StoredOrchestration, "createdBy">,
): boolean {
  if (type !== "WEBHOOK" || isAdministrator(caller)) return true;
  const { webhookConfigurationScope: scope, webhookMemberIds } = workspacePolicy(plane, caller);
  return (
    (scope === "CREATORS" && createdBy === caller.actorId) ||
    (scope === "SPECIFIED" && webhookMemberIds.includes(caller.actorId))
  );
}

export function requireConfigurator(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  type: string,
  orchestration: Pick<StoredOrchestration, "createdBy">,
): void {
  requireEditor(plane, caller);
  if (!isConfigurator(plane, caller, type, orchestration))
    throw new ApiError(403, "ORCHESTRATION_WEBHOOK_CONFIGURATION_ACCESS_DENIED");
}

/** The trigger, for somebody who may change it. */
export function requireOwn(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
): StoredTrigger {
  const trigger = triggerTable.get(plane, caller, id);
  const orchestration = orchestrationTable.get(plane, caller, trigger.orchestrationId);
  requireConfigurator(plane, caller, trigger.type, orchestration);
  // Checked last, so that somebody without the right is told so rather than of a version conflict.
  requireVersion(tag, trigger.version, "ORCHESTRATION_TRIGGER_VERSION_CONFLICT");
  return trigger;
}

/** Others don't read the runs, and what has started one is as confidential. */
export const readsCalls = (caller: WorkspaceCaller, { runAsActorId }: StoredTrigger): boolean =>
  runAsActorId === caller.actorId || isAdministrator(caller);

/** Why nothing of it can start now. */
export function obstacleOf(orchestration: StoredOrchestration | undefined): string | undefined {
  // The first obstacle wins: an orchestration that is both switched off and unpublished is
  // reported as switched off.
  if (!orchestration || orchestration.deletedAt !== null) return DEFINITION_NOT_FOUND;
  if (!orchestration.enabled) return ORCHESTRATION_DISABLED;
  return orchestration.activeVersion ? undefined : "ORCHESTRATION_NOT_PUBLISHED";
}

export function keepState(
  plane: ControlPlane,
  { id, tenantId, workspaceId }: StoredTrigger,
  change: Partial<TriggerState>,
): void {
  const scope = { tenantId, workspaceId };
  const eventType = "OrchestrationTriggerFired";
  if (triggerStateTable.find(plane, scope, id))
    triggerStateTable.update(plane, scope, { id, tag: null, eventType }, change);
  else {
    // The first write may bring a single field, as when an orchestration is switched off before
    // its trigger ever fired. The empty lastFiredAt then stands for never, and is left out when
    // the trigger is presented.
    const state = { lastFiredAt: "", lastRunId: null, lastFailureCode: null, ...change };
    triggerStateTable.create(plane, scope, eventType, state, id);
  }
}

export function audit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: string,
  { id, orchestrationId }: StoredTrigger,
  payload: AuditDetails = {},
): void {
  // The payload's own orchestrationId comes first, so details given by a caller are added to it.
  recordAudit(plane, caller, {
    action: `orchestration.trigger-${action}`,
    targetType: "orchestration-trigger",
    targetId: id,
    targetDisplayName: orchestrationTable.find(plane, caller, orchestrationId)?.name ?? "",
    riskLevel: "MEDIUM",
    payload: { orchestrationId, ...payload },
  });
}
