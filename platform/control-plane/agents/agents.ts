import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { workerOperations, type WorkerChange } from "@corvane/client-sdk/controlPlane/operations/agents.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { entityTagVersion } from "@corvane/client-sdk/validation/schemas.ts";
import { executionQueue, WORKER_STOPPED } from "../executions/services.ts";
import { fileReferences } from "../files/owners.ts";
import { organizationUsers } from "../memberships/services.ts";
import { modelReferences } from "../models/references.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { memberRights } from "../workspaces/membership.ts";
import { leadsReports, mayManage, requireActiveWorker, requireInvokable, requireWorker } from "./access.ts";
import { listVisible, queryDirectory } from "./directory.ts";
import { copyAgent, createWorker, updateWorker } from "./edits.ts";
import {
  archiveEmployees,
  archiveImpact,
  archiveWorker,
  deleteEmployees,
  restoreWorker,
} from "./lifecycle.ts";
import { accessRank, permissionMigration, withdrawGrants } from "./permissions.ts";
import { listReleases } from "./releases.ts";
import { listEvaluations } from "./runs/evaluations.ts";
import { runPage, statisticsOf } from "./runs/history.ts";
import { profileOf } from "./runs/profile.ts";
import { agentDirectory, type AgentDirectory, type Member } from "./services.ts";
import {
  activeReportsOf,
  findWorker,
  isNameTaken,
  supervisorsOf,
  workerMigrations,
  type Worker,
} from "./store.ts";
import { summaryOf, viewOf } from "./views.ts";
import { workerModelReferences } from "./workerModels.ts";

const RECENT_RUNS = 10;

const auditWorker = (kind: "agent" | "employee", change: string, riskLevel: "LOW" | "MEDIUM" = "LOW") => ({
  action: `${kind}.${change}`,
  targetType: kind,
  riskLevel,
});
const ofWorker = { target: "workerId" };

const describeWorker = (plane: ControlPlane, scope: WorkspaceScope, id: string) => {
  const { name, configuration } = findWorker(plane, scope, id) ?? {};
  return configuration && { name, instructions: configuration.instructions, modelId: configuration.model };
};

function createAgentDirectory(plane: ControlPlane): AgentDirectory {
  const profile = (member: Member, id: string) =>
    profileOf(plane, member, requireWorker(plane, member, id, "USE"));
  return {
    find(member, id) {
      const worker = findWorker(plane, member, id);
      return worker && viewOf(plane, member, worker);
    },
    list: (member, kind) => listVisible(plane, member, kind).map((worker) => viewOf(plane, member, worker)),
    require: (member, id, action) => viewOf(plane, member, requireWorker(plane, member, id, action)),
    mayRun(member, id) {
      try {
        profile(member, id);
        return true;
      } catch (failure) {
        if (failure instanceof ApiError) return false;
        throw failure;
      }
    },
    profile,
    delegatedProfile: (member, id) => profileOf(plane, member, requireActiveWorker(plane, member, id)),
  };
}

function cancelExecutions(plane: ControlPlane, member: Member, worker: Worker) {
  const queue = plane.service(executionQueue);
  const manages = mayManage(plane, member, worker);
  const cancelled = queue
    .list({ workspaceId: member.workspaceId, workerId: worker.id, unfinished: true }, -1)
    .filter(({ requesterId }) => manages || requesterId === member.actorId);
  plane.transaction(() => {
    for (const { id } of cancelled) queue.cancel(id, WORKER_STOPPED, member.actorId);
  });
  return { requested: cancelled.length };
}

export const agents = controlPlaneModule({
  name: "agents",
  dependsOn: ["executions"],
  operations: workerOperations,
  migrations: { ...workerMigrations, "create-permissions": permissionMigration },
  provides: [
    provide(agentDirectory, createAgentDirectory),
    provide(modelReferences, workerModelReferences),
    provide(
      memberRights,
      (plane) =>
        (...member) =>
          withdrawGrants(plane, ...member),
    ),
    provide(
      organizationUsers,
      ({ sql }) =>
        ({ workspaceId }, id) =>
          sql.get`SELECT 1 FROM worker_tallies
        WHERE workspace_id = ${workspaceId} AND organization_id = ${id} AND lifecycle = 'ACTIVE'` !==
          undefined,
    ),
    provide(fileReferences, ({ sql }) => ({
      isInUse: ({ id }) => sql.get`SELECT 1 FROM workers WHERE avatar_id = ${id}` !== undefined,
    })),
  ],
  audits: {
    createAgentV1: auditWorker("agent", "created"),
    createAgentFromTemplateV1: auditWorker("agent", "created"),
    updateAgentV1: { ...auditWorker("agent", "updated"), ...ofWorker, state: describeWorker },
    archiveAgentV1: { ...auditWorker("agent", "archived", "MEDIUM"), ...ofWorker },
    restoreAgentV1: { ...auditWorker("agent", "restored"), ...ofWorker },
    createDigitalEmployeeV1: auditWorker("employee", "created"),
    updateDigitalEmployeeV1: { ...auditWorker("employee", "updated"), ...ofWorker, state: describeWorker },
    archiveDigitalEmployeeV1: { ...auditWorker("employee", "archived", "MEDIUM"), ...ofWorker },
    restoreDigitalEmployeeV1: { ...auditWorker("employee", "restored"), ...ofWorker },
  },
  handlers: (plane) => {
    const view = (member: Member, worker: Worker) => viewOf(plane, member, worker);
    type Target = [member: Member, tenantId: string, workspaceId: string, id: string];

    const common = (kind: WorkerKind | undefined) => ({
      get: (...[member, , , id]: Target) => view(member, requireWorker(plane, member, id, "VIEW", kind)),
      update: (...[member, , , id, tag, change]: [...Target, string, WorkerChange]) =>
        view(member, updateWorker(plane, member, kind, id, tag, change)),
      cancel: (...[member, , , id]: Target) =>
        cancelExecutions(plane, member, requireWorker(plane, member, id, "VIEW", kind)),
    });
    const [agent, employee] = [common("AGENT"), common("DIGITAL_EMPLOYEE")];

    const report = (member: Member, rootWorkerId: string, id: string, tag: string) =>
      requireInvokable(plane, member, id, {
        rootWorkerId,
        rootVersion: tryParse(entityTagVersion, tag) ?? -1,
      });

    return {
      listAgentsV1: (caller, _tenant, _workspace, includeArchived) =>
        listVisible(plane, caller, "AGENT", includeArchived === "true").map((worker) => view(caller, worker)),
      queryAgentDirectoryV1: (caller, _tenant, _workspace, query) =>
        queryDirectory(plane, caller, "AGENT", query),
      createAgentV1: (caller, _tenant, _workspace, input) =>
        view(caller, createWorker(plane, caller, "AGENT", input)),
      createAgentFromTemplateV1: (caller, _tenant, _workspace, { sourceAgentId, sourceVersion }) =>
        view(caller, copyAgent(plane, caller, sourceAgentId, sourceVersion)),
      getAgentV1: agent.get,
      updateAgentV1: agent.update,
      archiveAgentV1: (caller, _tenant, _workspace, id, tag) =>
        view(caller, archiveWorker(plane, caller, "AGENT", id, tag)),
      restoreAgentV1: (caller, _tenant, _workspace, id, tag) =>
        view(caller, restoreWorker(plane, caller, "AGENT", id, tag)),
      cancelAgentExecutionsV1: agent.cancel,

      listDigitalEmployeesV1(caller, _tenant, _workspace, query) {
        const page = queryDirectory(plane, caller, "DIGITAL_EMPLOYEE", query);
        return { ...page, items: page.items.map((item) => ({ employee: item })) };
      },
      queryDigitalEmployeeDirectoryV1: (caller, _tenant, _workspace, query) =>
        queryDirectory(plane, caller, "DIGITAL_EMPLOYEE", query),
      checkDigitalEmployeeNameV1: (caller, _tenant, _workspace, name) => ({
        available: name.trim() !== "" && !isNameTaken(plane, caller, "DIGITAL_EMPLOYEE", name),
      }),
      createDigitalEmployeeV1: (caller, _tenant, _workspace, input) =>
        view(caller, createWorker(plane, caller, "DIGITAL_EMPLOYEE", input)),
      getDigitalEmployeeV1: employee.get,
      updateDigitalEmployeeV1: employee.update,
      getDigitalEmployeeArchiveImpactV1: (caller, _tenant, _workspace, id) =>
        archiveImpact(plane, caller, id),
      archiveDigitalEmployeeV1: (caller, _tenant, _workspace, id, tag, { resolution }) =>
        view(caller, archiveWorker(plane, caller, "DIGITAL_EMPLOYEE", id, tag, resolution)),
      restoreDigitalEmployeeV1: (caller, _tenant, _workspace, id, tag) =>
        view(caller, restoreWorker(plane, caller, "DIGITAL_EMPLOYEE", id, tag)),
      cancelDigitalEmployeeExecutionsV1: employee.cancel,
      archiveDigitalEmployeesV1: (caller, _tenant, _workspace, { employees }) =>
        archiveEmployees(plane, caller, employees),
      deleteDigitalEmployeesV1: (caller, _tenant, _workspace, { employees }) =>
        deleteEmployees(plane, caller, employees),

      getWorkerV1: common(undefined).get,
      listWorkerSummariesV1: (caller) =>
        listVisible(plane, caller).map((worker) => ({
          ...summaryOf(plane, caller, worker),
          description: worker.configuration.description,
          runtimeId: worker.configuration.runtimeId,
        })),
      getWorkerDetailsV1(caller, _tenant, _workspace, id) {
        const worker = requireWorker(plane, caller, id, "VIEW");
        const manages = mayManage(plane, caller, worker);
        return {
          team: [...supervisorsOf(plane, worker).slice(0, 1), ...activeReportsOf(plane, worker.id)]
            .filter((each) => accessRank(plane, caller, each) > 0)
            .map((each) => view(caller, each)),
          selectedHistory: manages ? listReleases(plane, worker) : [],
          selectedRuns: runPage(plane, caller, worker, { pageSize: RECENT_RUNS }),
          selectedStatistics: statisticsOf(plane, worker),
          ...(manages && { selectedEvaluations: listEvaluations(plane, worker) }),
        };
      },
      getWorkbenchDigitalEmployeeReportV1: (caller, _tenant, _workspace, ...path) =>
        view(caller, report(caller, ...path)),
      listWorkbenchDigitalEmployeeReportsV1(caller, _tenant, _workspace, ...path) {
        const supervisor = report(caller, ...path);
        return leadsReports(supervisor)
          ? activeReportsOf(plane, supervisor.id).map((each) => view(caller, each))
          : [];
      },
    };
  },
});
