import type { SquadAction } from "@corvane/client-sdk/squads/records.ts";
import { mayManage } from "../agents/access.ts";
import { accessDenied, accessRank, ownsOrAdministers, rankOf } from "../agents/permissions.ts";
import { findWorker, VERSION_CONFLICT, type Member, type Worker } from "../agents/services.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { squadTable, type StoredMember, type StoredSquad } from "./store.ts";

/** People in a squad see it without a grant. */
export function allowedActions(plane: ControlPlane, member: Member, squad: StoredSquad): SquadAction[] {
  const rank = accessRank(plane, member, squad);
  const isActive = squad.archivedAt === null;
  const manages = rank === rankOf("MANAGE");
  const actions: readonly (readonly [SquadAction, boolean])[] = [
    ["VIEW", rank > 0 || squad.humanMembers.some(({ actorId }) => actorId === member.actorId)],
    ["USE", isActive && rank >= rankOf("USE")],
    ["UPDATE", isActive && manages],
    ["MANAGE_MEMBERS", isActive && manages],
    ["MANAGE_PERMISSIONS", manages],
    ["ARCHIVE", isActive && manages],
    ["RESTORE", !isActive && manages],
    ["DELETE", ownsOrAdministers(member, squad.ownerId)],
  ];
  return actions.filter(([, isAllowed]) => isAllowed).map(([action]) => action);
}

/** To those who may not see it, a squad doesn't exist. With a tag it must be at that version. */
export function requireSquad(
  plane: ControlPlane,
  member: Member,
  id: string,
  action: SquadAction,
  tag?: string,
): StoredSquad {
  const squad = squadTable.find(plane, member, id.toLowerCase());
  const actions = squad ? allowedActions(plane, member, squad) : [];
  if (!squad || actions.length === 0) throw new ApiError(404, "SQUAD_NOT_FOUND");
  if (tag !== undefined) requireVersion(tag, squad.version, VERSION_CONFLICT);
  if (actions.includes(action)) return squad;
  throw squad.archivedAt !== null && action !== "RESTORE" && action !== "DELETE"
    ? new ApiError(409, "SQUAD_ARCHIVED")
    : accessDenied();
}

const isOpenToAll = ({ shared }: Worker) => shared >= rankOf("USE");

/** Whoever may use a squad may run its workers, so a restricted worker joins only through those who manage it. */
export const mayEnlist = (plane: ControlPlane, member: Member, worker: Worker): boolean =>
  isOpenToAll(worker) || mayManage(plane, member, worker);

/** Undefined once the worker is deleted, or no longer shared with the squad. */
export function workerOf(plane: ControlPlane, squad: StoredSquad, member: StoredMember): Worker | undefined {
  const worker = findWorker(plane, squad, member.workerId);
  return worker && (member.sponsored || isOpenToAll(worker)) ? worker : undefined;
}

/** The members that take work, the leader among them. */
export const activeMembers = (plane: ControlPlane, squad: StoredSquad) =>
  squad.members.flatMap((member) => {
    const worker = member.status === "ACTIVE" ? workerOf(plane, squad, member) : undefined;
    return worker?.lifecycle === "ACTIVE" ? [{ ...member, worker }] : [];
  });
