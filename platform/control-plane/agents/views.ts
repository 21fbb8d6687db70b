/*
 * Turns a stored worker into what the client gets. `summaryOf` builds the short form, and `viewOf`
 * extends it with the full record, using the allowed actions found there to decide how much of the
 * configuration this member sees. Stored nulls become undefined on the way, and visibility and
 * online state are derived here.
 */
import { commandVariablesFor } from "@corvane/client-sdk/agents/commandVariables.ts";
import { ORCHESTRATIONS_PARAMETER } from "@corvane/client-sdk/agents/orchestrations.ts";
import type { AgentConfiguration, AgentRecord, WorkerSummary } from "@corvane/client-sdk/agents/workers.ts";
import type { ControlPlane } from "../module.ts";
import { workerSkills } from "../skills/services.ts";
import { isJudged } from "./runs/evaluations.ts";
import { allowedActions } from "./access.ts";
import type { Member } from "./services.ts";
import type { Worker } from "./store.ts";
import { chosenOffering } from "./workerModels.ts";

/**
 * Archived is tested before busy, so an archived worker with an execution still running shows as
 * DISABLED, not BUSY.
 */
export const summaryOf = (
  plane: ControlPlane,
  member: Member,
  worker: Worker,
): WorkerSummary & Pick<AgentRecord, "onlineState"> => ({
  id: worker.id,
  version: worker.version,
  name: worker.name,
  workerKind: worker.workerKind,
  lifecycle: worker.lifecycle,
  roleTitle: worker.roleTitle,
  avatarObjectId: worker.avatarObjectId ?? undefined,
  supervisorWorkerId: worker.supervisorWorkerId ?? undefined,
  activeExecutions: worker.activeExecutions,
  allowedActions: allowedActions(plane, member, worker),
  onlineState: worker.lifecycle === "ARCHIVED" ? "DISABLED" : worker.activeExecutions > 0 ? "BUSY" : "ONLINE",
});

/**
 * Rank 0 gives PRIVATE, 1 or more gives WORKSPACE. Nothing is held back here: `viewOf` does that.
 */
export const configurationOf = ({ configuration, shared }: Worker): AgentConfiguration => ({
  ...configuration,
  visibility: shared > 0 ? "WORKSPACE" : "PRIVATE",
});

/**
 * The worker passes as the scope of the list as well as its subject.
 */
export const enabledSkillIds = (plane: ControlPlane, worker: Worker): string[] =>
  plane
    .service(workerSkills)
    .list(worker, worker.id)
    .flatMap(({ id, enabled }) => (enabled ? id : []));

/**
 * An AGENT gets an empty list without a query. Archived reports are left out.
 */
const reportIdsOf = ({ sql }: ControlPlane, { id, workerKind }: Worker) =>
  workerKind === "AGENT"
    ? []
    : sql.all`SELECT id FROM workers WHERE supervisor_id = ${id} AND lifecycle = 'ACTIVE'`.map(
        (row) => row["id"] as string,
      );

/**
 * Gives an empty object when the key is absent, not a key with an undefined value.
 */
const withOnly = (parameters: Readonly<Record<string, string>>, key: string) =>
  Object.fromEntries(Object.entries(parameters).filter(([name]) => name === key));

/** The worker as this member may see it. */
export function viewOf(plane: ControlPlane, member: Member, worker: Worker): AgentRecord {
  const summary = summaryOf(plane, member, worker);
  // Undefined has two meanings, which `modelResolutionState` tells apart: no model is set, or the
  // one that is set can't be found.
  const offering = chosenOffering(plane, worker);
  // Order matters inside `configuration`: the blanked fields come after the full ones and so
  // replace them, while spreading `false` for a member with MANAGE_PERMISSIONS changes nothing.
  // The command variables are worked out from the full configuration, before anything is blanked.
  return {
    ...summary,
    tenantId: worker.tenantId,
    workspaceId: worker.workspaceId,
    ownerId: worker.ownerId,
    responsibilities: worker.responsibilities,
    delegationPolicy: worker.delegationPolicy,
    directReportWorkerIds: reportIdsOf(plane, worker),
    organizationId: worker.organizationId ?? undefined,
    categoryId: worker.categoryId ?? undefined,
    commandVariables: commandVariablesFor(worker.configuration, member.actorId),
    repliesAreJudged: worker.workerKind === "DIGITAL_EMPLOYEE" ? isJudged(worker) : undefined,
    configuration: {
      ...configurationOf(worker),
      ...(!summary.allowedActions.includes("MANAGE_PERMISSIONS") && {
        instructions: "",
        environmentReferences: {},
        // Whoever may give an employee work, may have it run its orchestrations.
        parameters: withOnly(worker.configuration.parameters, ORCHESTRATIONS_PARAMETER),
      }),
    },
    modelConfigurationId: offering?.configuration.id,
    modelProvider: worker.modelProvider ?? undefined,
    modelResolutionState: offering
      ? "RESOLVED"
      : worker.configuration.model === undefined
        ? "WORKSPACE_DEFAULT"
        : "MODEL_RESELECTION_REQUIRED",
    skillIds: enabledSkillIds(plane, worker),
    budget: worker.budget ?? undefined,
    releaseNumber: worker.releaseNumber,
    runCount: worker.runCount,
    lastActivityAt: worker.lastActivityAt,
    createdAt: worker.createdAt,
    updatedAt: worker.updatedAt,
  };
}
