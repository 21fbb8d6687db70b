/*
 * Builds what clients get to see of a stored squad: the squad as a whole, or one of its members in
 * detail. Both views describe a member through the same helper, which looks up the worker behind
 * it and falls back on the stored member where there is none. The caller matters too: their
 * allowed actions decide whether the squad's instructions are filled in, and their access rank
 * whether a member's worker is marked as viewable.
 */
import type { Squad, SquadMember, SquadMemberDetail } from "@corvane/client-sdk/squads/records.ts";
import { workerNotFound } from "../agents/access.ts";
import { accessRank, isShared } from "../agents/permissions.ts";
import type { Member, Worker } from "../agents/services.ts";
import { findMember } from "../memberships/services.ts";
import type { ControlPlane } from "../module.ts";
import { workerSkills } from "../skills/services.ts";
import { allowedActions, workerOf } from "./access.ts";
import { usageOf, type StoredMember, type StoredSquad } from "./store.ts";

/**
 * The order of the checks decides: an archived worker with 2 active executions is ARCHIVED, not
 * WORKING.
 */
function presenceOf(worker: Worker | undefined): SquadMember["presence"] {
  if (!worker) return "DELETED";
  if (worker.lifecycle === "ARCHIVED") return "ARCHIVED";
  return worker.activeExecutions > 0 ? "WORKING" : "IDLE";
}

function memberView(plane: ControlPlane, squad: StoredSquad, member: StoredMember): SquadMember {
  const { workerId, workerKind, status, responsibility } = member;
  // Without a worker the member still appears, with the name stored in the squad, no avatar and
  // the presence DELETED.
  const worker = workerOf(plane, squad, member);
  return {
    workerId,
    name: (worker ?? member).name,
    workerKind,
    avatarObjectId: worker?.avatarObjectId ?? undefined,
    role: workerId === squad.leaderId ? "LEADER" : "MEMBER",
    status,
    responsibility,
    presence: presenceOf(worker),
  };
}

/** The squad as this member may see it. People who have left the workspace are left out. */
export function viewOf(plane: ControlPlane, member: Member, squad: StoredSquad): Squad {
  // Computed once, so that the list the client gets agrees with what the instructions depend on.
  // With neither USE nor MANAGE_PERMISSIONS they become an empty string, and the field stays
  // present.
  const actions = allowedActions(plane, member, squad);
  return {
    id: squad.id,
    version: squad.version,
    name: squad.name,
    description: squad.description,
    instructions: actions.includes("USE") || actions.includes("MANAGE_PERMISSIONS") ? squad.instructions : "",
    leaderId: squad.leaderId,
    routingStrategy: squad.routingStrategy,
    routingPolicyVersion: squad.routingPolicyVersion,
    visibility: isShared(plane, squad.id) ? "WORKSPACE" : "PRIVATE",
    organizationId: squad.organizationId ?? undefined,
    avatarObjectId: squad.avatarObjectId ?? undefined,
    ownerId: squad.ownerId,
    lifecycle: squad.archivedAt === null ? "ACTIVE" : "ARCHIVED",
    archivedAt: squad.archivedAt ?? undefined,
    members: squad.members.map((each) => memberView(plane, squad, each)),
    humanMembers: squad.humanMembers.flatMap((human) => {
      // An empty list makes `flatMap` drop the entry, so the result may be shorter than the stored
      // list. The name is the person's display name, whatever else the entry holds.
      const person = findMember(plane, squad, human.actorId);
      return person ? [{ ...human, name: person.displayName }] : [];
    }),
    allowedActions: actions,
    ...usageOf(plane, squad),
    createdAt: squad.createdAt,
    updatedAt: squad.updatedAt,
  };
}

export function memberDetail(
  plane: ControlPlane,
  caller: Member,
  squad: StoredSquad,
  workerId: string,
): SquadMemberDetail {
  // Only the argument is put in lower case, so a match relies on stored ids being in lower case
  // already.
  const member = squad.members.find((each) => each.workerId === workerId.toLowerCase());
  const worker = member && workerOf(plane, squad, member);
  // An unknown member and a member whose worker is gone fail alike. The squad's view can show the
  // latter as DELETED, but the fields below are read from the worker itself.
  if (!member || !worker) throw workerNotFound();
  return {
    member: memberView(plane, squad, member),
    description: worker.configuration.description,
    roleTitle: worker.roleTitle,
    model: worker.configuration.model,
    skills: plane
      .service(workerSkills)
      .list(worker, worker.id)
      .flatMap(({ name, enabled }) => (enabled ? name : [])),
    runCount: worker.runCount,
    canView: accessRank(plane, caller, worker) > 0,
  };
}
