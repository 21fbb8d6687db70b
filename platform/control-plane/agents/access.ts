import type { InvocationContext, WorkerAction, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { accessDenied, accessRank, ownsOrAdministers, rankOf } from "./permissions.ts";
import { squadAccess, type Member } from "./services.ts";
import { findWorker, supervisorsOf, VERSION_CONFLICT, type Worker } from "./store.ts";

export const workerNotFound = () => new ApiError(404, "WORKER_NOT_FOUND");
export const workerArchived = () => new ApiError(409, "WORKER_ARCHIVED");

export const mayManage = (plane: ControlPlane, member: Member, worker: Worker): boolean =>
  accessRank(plane, member, worker) === rankOf("MANAGE");

export function allowedActions(plane: ControlPlane, member: Member, worker: Worker): WorkerAction[] {
  const rank = accessRank(plane, member, worker);
  const isActive = worker.lifecycle === "ACTIVE";
  const manages = rank === rankOf("MANAGE");
  const actions: readonly (readonly [WorkerAction, boolean])[] = [
    ["VIEW", rank > 0],
    ["USE", isActive && rank >= rankOf("USE")],
    ["UPDATE", isActive && manages],
    ["MANAGE_PERMISSIONS", manages],
    ["ARCHIVE", isActive && manages],
    ["RESTORE", !isActive && manages],
    ["DELETE", worker.workerKind === "DIGITAL_EMPLOYEE" && ownsOrAdministers(member, worker.ownerId)],
  ];
  return actions.filter(([, isAllowed]) => isAllowed).map(([action]) => action);
}

/** To those who may not see it, a worker doesn't exist. */
export function requireWorker(
  plane: ControlPlane,
  member: Member,
  id: string,
  action: WorkerAction,
  kind?: WorkerKind,
): Worker {
  const worker = findWorker(plane, member, id);
  const actions = worker ? allowedActions(plane, member, worker) : [];
  if (!worker || actions.length === 0 || worker.workerKind !== (kind ?? worker.workerKind))
    throw workerNotFound();
  if (actions.includes(action)) return worker;
  if (action === "DELETE") throw new ApiError(403, "WORKER_OWNER_REQUIRED");
  // Somebody else has archived or restored it since the caller last looked.
  if (action === "ARCHIVE" || action === "RESTORE") {
    throw mayManage(plane, member, worker) ? new ApiError(409, VERSION_CONFLICT) : accessDenied();
  }
  throw worker.lifecycle === "ARCHIVED" ? workerArchived() : accessDenied();
}

export const requireEmployee = (
  plane: ControlPlane,
  member: Member,
  id: string,
  action: WorkerAction,
): Worker => requireWorker(plane, member, id, action, "DIGITAL_EMPLOYEE");

export function requireActiveWorker(plane: ControlPlane, member: Member, id: string): Worker {
  const worker = findWorker(plane, member, id);
  if (!worker) throw workerNotFound();
  if (worker.lifecycle === "ARCHIVED") throw workerArchived();
  return worker;
}

export const leadsReports = ({ delegationPolicy, lifecycle }: Worker): boolean =>
  delegationPolicy === "DIRECT_REPORTS" && lifecycle === "ACTIVE";

/** A worker that the member may use, or reaches through a squad or a supervisor that they may use. */
export function requireInvokable(
  plane: ControlPlane,
  member: Member,
  id: string,
  invocation: InvocationContext | undefined,
): Worker {
  if (!invocation) return requireWorker(plane, member, id, "USE");
  if ("squadId" in invocation) {
    const [squads] = plane.services(squadAccess);
    if (!squads) throw new ApiError(404, "SQUAD_NOT_FOUND");
    squads.requireWorker(member, invocation.squadId, invocation.squadVersion, id.toLowerCase());
    return requireActiveWorker(plane, member, id);
  }
  const root = requireEmployee(plane, member, invocation.rootWorkerId, "USE");
  if (root.version !== invocation.rootVersion) throw new ApiError(409, VERSION_CONFLICT);
  const worker = findWorker(plane, member, id);
  if (worker?.id === root.id) return root;
  const chain = worker?.lifecycle === "ACTIVE" ? supervisorsOf(plane, worker) : [];
  const depth = chain.findIndex((supervisor) => supervisor.id === root.id) + 1;
  if (!worker || depth === 0 || !chain.slice(0, depth).every(leadsReports)) throw workerNotFound();
  return worker;
}
