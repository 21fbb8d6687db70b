import type {
  DigitalEmployeeArchiveImpact,
  DigitalEmployeeArchiveResolution,
  WorkerKind,
  WorkerVersion,
} from "@corvane/client-sdk/agents/workers.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { mayManage, requireEmployee, requireWorker } from "./access.ts";
import { categories } from "./categories.ts";
import { listVisible } from "./directory.ts";
import { reload, requireFreeName, requireSupervisor, setSupervisor, wouldCycle } from "./edits.ts";
import { workerRemovalObservers, type Member } from "./services.ts";
import {
  activeReportsOf,
  findWorker,
  selectWorkers,
  VERSION_CONFLICT,
  workers,
  type Worker,
} from "./store.ts";
import { summaryOf } from "./views.ts";

export function archiveImpact(plane: ControlPlane, member: Member, id: string): DigitalEmployeeArchiveImpact {
  const employee = requireEmployee(plane, member, id, "MANAGE_PERMISSIONS");
  const reports = activeReportsOf(plane, employee.id);
  const candidates = reports.length === 0 ? [] : listVisible(plane, member, "DIGITAL_EMPLOYEE");
  return {
    version: employee.version,
    activeExecutions: employee.activeExecutions,
    reports: reports
      .map((report) => summaryOf(plane, member, report))
      .filter(({ allowedActions }) => allowedActions.includes("VIEW")),
    canResolve: reports.every((report) => mayManage(plane, member, report)),
    supervisorCandidates: candidates
      .filter((candidate) => !wouldCycle(plane, employee.id, candidate))
      .map((candidate) => summaryOf(plane, member, candidate))
      .filter(({ allowedActions }) => allowedActions.includes("UPDATE")),
  };
}

const refusal = (reason: string, status = 409) => new ApiError(status, `DIGITAL_EMPLOYEE_${reason}`);

/** Reports that leave together with their supervisor need no resolution. */
function handOverReports(
  plane: ControlPlane,
  member: Member,
  employee: Worker,
  resolution: DigitalEmployeeArchiveResolution | undefined,
  leaving: readonly WorkerVersion[],
): void {
  const reports = activeReportsOf(plane, employee.id).filter(
    ({ id }) => !leaving.some((each) => each.id === id),
  );
  if (reports.length === 0) return;
  if (!resolution) throw refusal("HAS_ACTIVE_DIRECT_REPORTS");
  if (!reports.every((report) => mayManage(plane, member, report)))
    throw refusal("ARCHIVE_REPORTS_FORBIDDEN", 403);
  const seen = new Map(resolution.reports.map(({ id, version }) => [id.toLowerCase(), version]));
  if (seen.size !== reports.length || reports.some(({ id, version }) => seen.get(id) !== version)) {
    throw refusal("ARCHIVE_REPORTS_CHANGED");
  }
  const successor =
    resolution.action === "REASSIGN"
      ? requireSupervisor(plane, member, resolution.supervisorWorkerId, employee.id).id
      : null;
  for (const report of reports) setSupervisor(plane, report, successor);
}

function requireIdle(worker: Worker, tag: string): void {
  requireVersion(tag, worker.version, VERSION_CONFLICT);
  if (worker.activeExecutions > 0) throw new ApiError(409, "WORKER_HAS_ACTIVE_EXECUTIONS");
}

export const archiveWorker = (
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind,
  id: string,
  tag: string,
  resolution?: DigitalEmployeeArchiveResolution,
  leaving: readonly WorkerVersion[] = [],
): Worker =>
  plane.transaction(() => {
    const worker = requireWorker(plane, member, id, "ARCHIVE", kind);
    requireIdle(worker, tag);
    handOverReports(plane, member, worker, resolution, leaving);
    for (const observe of plane.services(workerRemovalObservers)) observe(member, worker.id, "ARCHIVED");
    workers.update(
      plane,
      member,
      { id: worker.id, tag, eventType: "AgentArchived" },
      { lifecycle: "ARCHIVED" },
    );
    return reload(plane, worker);
  });

/** It comes back without a supervisor or a category that has been archived meanwhile. */
export function restoreWorker(
  plane: ControlPlane,
  member: Member,
  kind: WorkerKind,
  id: string,
  tag: string,
): Worker {
  const worker = requireWorker(plane, member, id, "RESTORE", kind);
  const { supervisorWorkerId, categoryId } = worker;
  requireFreeName(plane, member, kind, worker.name);
  const supervisor = findWorker(plane, member, supervisorWorkerId ?? "");
  const category = categories.find(plane, member, categoryId ?? "");
  workers.update(
    plane,
    member,
    { id: worker.id, tag, eventType: "AgentRestored" },
    {
      lifecycle: "ACTIVE",
      supervisorWorkerId: supervisor?.lifecycle === "ACTIVE" ? supervisorWorkerId : null,
      categoryId: category?.lifecycle === "ACTIVE" ? categoryId : null,
    },
  );
  return reload(plane, worker);
}

const auditEmployee = (
  plane: ControlPlane,
  member: Member,
  change: string,
  { id, name }: Pick<Worker, "id" | "name">,
): void =>
  recordAudit(plane, member, {
    action: `employee.${change}`,
    targetType: "employee",
    targetId: id,
    targetDisplayName: name,
    riskLevel: "MEDIUM",
  });

export const archiveEmployees = (
  plane: ControlPlane,
  member: Member,
  employees: readonly WorkerVersion[],
): void =>
  plane.transaction(() => {
    for (const { id, version } of employees) {
      const { name } = archiveWorker(
        plane,
        member,
        "DIGITAL_EMPLOYEE",
        id,
        `"${version}"`,
        undefined,
        employees,
      );
      auditEmployee(plane, member, "archived", { id, name });
    }
  });

export const deleteEmployees = (
  plane: ControlPlane,
  member: Member,
  employees: readonly WorkerVersion[],
): void =>
  plane.transaction(() => {
    // All are checked first, because deleting a supervisor gives its reports new versions.
    const checked = employees.map(({ id, version }) => {
      const employee = requireEmployee(plane, member, id, "DELETE");
      requireIdle(employee, `"${version}"`);
      handOverReports(plane, member, employee, undefined, employees);
      return employee;
    });
    for (const { id, name } of checked) {
      for (const observe of plane.services(workerRemovalObservers)) observe(member, id, "DELETED");
      for (const report of selectWorkers(plane, fragment`supervisor_id = ${id}`))
        setSupervisor(plane, report, null);
      workers.remove(plane, member, { id, tag: null, eventType: "AgentDeleted" });
      auditEmployee(plane, member, "deleted", { id, name });
    }
  });
