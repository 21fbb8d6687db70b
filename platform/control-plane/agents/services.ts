import type { EmployeeSchedule } from "@corvane/client-sdk/agents/activity.ts";
import type { DirectorySquad } from "@corvane/client-sdk/agents/directory.ts";
import type { AgentRecord, WorkerAction, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { ApiError, unlessRefused, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

export {
  changeServers,
  findWorker,
  foldText,
  searchFields,
  VERSION_CONFLICT,
  workersOnRuntime,
  workersWithServers,
  type Worker,
} from "./store.ts";

export type Member = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId" | "role">;

/**
 * A workspace's agents and digital employees, for other domains.
 *
 *     const worker = plane.service(agentDirectory).profile(caller, agentId);
 *     plane.service(executionQueue).enqueue(caller, { worker, prompt, userText, source });
 */
export interface AgentDirectory {
  /** Checks no permission, and finds archived workers too: `allowedActions` says what the member may do. */
  find(member: Member, workerId: string): AgentRecord | undefined;
  /** The active workers that the member may see, by name. */
  list(member: Member, kind?: WorkerKind): AgentRecord[];
  /** Throws "WORKER_NOT_FOUND" unless the member sees it, then "WORKER_ARCHIVED" or "RUDUZOROR_ACCESS_DENIED". */
  require(member: Member, workerId: string, action: WorkerAction): AgentRecord;
  /** Whether `profile` would succeed. */
  mayRun(member: Member, workerId: string): boolean;
  /** The worker for the queue. Throws as `require` does for "USE", or when the member may not use its model. */
  profile(member: Member, workerId: string): WorkerProfile;
  /** As `profile`, for a worker that the member reaches through a squad or a supervisor which they may use. */
  delegatedProfile(member: Member, workerId: string): WorkerProfile;
}

export const agentDirectory = serviceKey<AgentDirectory>("agentDirectory");

/**
 * Throws unless people may read what a digital employee writes to them. `evaluationId` may name an evaluation that its
 * desktop has asked for, which knows more of the work.
 */
export const employeeMessageCheck =
  serviceKey<
    (
      caller: WorkspaceCaller,
      employeeId: string,
      message: { readonly content: string; readonly evaluationId?: string | undefined },
    ) => void | Promise<void>
  >("employeeMessageCheck");

/** Called in the transaction that archives or deletes a worker. Throwing refuses the change. */
export const workerRemovalObservers =
  serviceKey<(scope: WorkspaceScope, workerId: string, change: "ARCHIVED" | "DELETED") => void>(
    "workerRemovalObservers",
  );

/** Provided by the domain that owns squads. */
export interface SquadAccess {
  find(
    scope: WorkspaceScope,
    squadId: string,
  ): { readonly name: string; readonly ownerId: string; readonly version: number } | undefined;
  /** The active squads that the member sees, by name. */
  list(member: Member): (DirectorySquad & { readonly workerIds: readonly string[] })[];
  /** Throws unless the member may use the squad at this version and the worker is active in it. */
  requireWorker(member: Member, squadId: string, squadVersion: number, workerId: string): void;
  /** Whether the worker is active in any squad that the member may use. */
  reaches(member: Member, workerId: string): boolean;
}

export const squadAccess = serviceKey<SquadAccess>("squadAccess");

/** All who may work for the squad. Who does depends on the task. */
export const squadProfiles = (plane: ControlPlane, member: Member, squadId: string): WorkerProfile[] =>
  plane
    .services(squadAccess)
    .flatMap((squads) => squads.list(member))
    .filter(({ id }) => id === squadId.toLowerCase())
    .flatMap(({ workerIds }) => workerIds)
    .flatMap((id) => unlessRefused(() => plane.service(agentDirectory).delegatedProfile(member, id)) ?? []);

/** Provided by the domain that owns automations. */
export const employeeSchedules =
  serviceKey<(member: Member, employeeId: string) => readonly EmployeeSchedule[]>("employeeSchedules");

/** Provided by the domain that owns organizations: the ids of one and of all below it, or none if it doesn't exist. */
export const organizationTree =
  serviceKey<(scope: WorkspaceScope, organizationId: string) => readonly string[]>("organizationTree");

export function requireOrganization(plane: ControlPlane, scope: WorkspaceScope, id: string): void {
  if (!plane.services(organizationTree)[0]?.(scope, id).length)
    throw new ApiError(404, "ORGANIZATION_NOT_FOUND");
}

/** Markdown that an employee is given for a task whose answer these read, or "" when there is nothing to add. */
export const employeeContextSections =
  serviceKey<
    (scope: WorkspaceScope, employeeId: string, readerIds: readonly string[], brief: string) => string
  >("employeeContextSections");
