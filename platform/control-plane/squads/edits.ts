/*
 * Carries out the changes to a squad's settings, members and archive state. An edit of an existing
 * squad first passes requireSquad, which checks the permission and the tag, and then writes
 * through squadTable.update with that same tag. Member lists are never changed in place: a new
 * array is built from the stored one and written whole. Creating and updating run in a transaction
 * because they touch the squad's grants as well as its record.
 */
import { WORKSPACE_GRANT } from "@corvane/client-sdk/agents/permissions.ts";
import type {
  SquadHumanMemberChange,
  SquadMemberChange,
  SquadSettings,
} from "@corvane/client-sdk/controlPlane/operations/squads.ts";
import { MAX_SQUAD_MEMBERS } from "@corvane/client-sdk/squads/records.ts";
import { mayManage, requireWorker, workerNotFound } from "../agents/access.ts";
import { isShared, setShared, writeGrants } from "../agents/permissions.ts";
import {
  foldText,
  organizationTree,
  requireOrganization,
  searchFields,
  type Member,
} from "../agents/services.ts";
import { requireWorkspacePicture } from "../files/pictures.ts";
import { getMember } from "../memberships/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { mayEnlist, requireSquad, workerOf } from "./access.ts";
import { squadTable, type StoredMember, type StoredSquad } from "./store.ts";

/**
 * Looks only at squads that aren't archived, so archiving one frees its name. The id leaves out
 * the squad being edited, which would otherwise conflict with itself; creating and restoring pass
 * none, as their squad isn't in that list.
 */
function requireFreeName(plane: ControlPlane, member: Member, name: string, id?: string): void {
  const namesakes = squadTable.list(plane, member, { where: { nameKey: foldText(name), archivedAt: null } });
  if (namesakes.some((squad) => squad.id !== id)) throw new ApiError(409, "SQUAD_NAME_CONFLICT");
}

/** Checks only what differs from the current squad, so that an edit never fails over what it leaves alone. */
function checkedFields(plane: ControlPlane, member: Member, settings: SquadSettings, current?: StoredSquad) {
  const { name, description, instructions, leaderId, routingStrategy } = settings;
  const { organizationId, avatarObjectId } = settings;
  requireFreeName(plane, member, name, current?.id);
  if (organizationId && organizationId !== current?.organizationId)
    requireOrganization(plane, member, organizationId);
  if (avatarObjectId && avatarObjectId !== current?.avatarObjectId)
    requireWorkspacePicture(plane, member, avatarObjectId);
  // A given organization wins over clearOrganization. With neither, the current one stays, and a
  // new squad gets null. The picture has no such switch: leaving it out keeps the current one.
  return {
    name,
    description,
    instructions,
    leaderId,
    routingStrategy,
    organizationId: organizationId ?? (settings.clearOrganization ? null : (current?.organizationId ?? null)),
    avatarObjectId: avatarObjectId ?? current?.avatarObjectId ?? null,
    ...searchFields(name, "", description),
  };
}

/**
 * Builds the entry for a worker that joins. Sponsorship is settled here, by whether this member
 * manages the worker, and workerOf reads it from then on: a shared worker added by somebody who
 * doesn't manage it drops out when the sharing ends, while a sponsored one stays.
 */
function enlist(plane: ControlPlane, member: Member, workerId: string): StoredMember {
  const worker = requireWorker(plane, member, workerId, "USE");
  if (!mayEnlist(plane, member, worker)) throw new ApiError(403, "SQUAD_MEMBER_NOT_SHAREABLE");
  const { name, workerKind } = worker;
  const sponsored = mayManage(plane, member, worker);
  return { workerId: worker.id, name, workerKind, status: "ACTIVE", responsibility: "", sponsored };
}

/** Replaces the entry that matches, or appends. */
function withEntry<Entry>(entries: readonly Entry[], matches: (entry: Entry) => boolean, entry: Entry) {
  // A replacement keeps its position and skips the limit, so a full list can still be edited.
  const index = entries.findIndex(matches);
  if (index >= 0) return entries.with(index, entry);
  if (entries.length > MAX_SQUAD_MEMBERS) throw new ApiError(422, "SQUAD_MEMBER_LIMIT_EXCEEDED");
  return [...entries, entry];
}

/** The squad's members with this worker as one that can work: one that can't has to join anew. */
function withWorker(
  plane: ControlPlane,
  caller: Member,
  squad: StoredSquad,
  workerId: string,
  change: Partial<Pick<StoredMember, "status" | "responsibility">>,
): StoredMember[] {
  const matches = (member: StoredMember) => member.workerId === workerId;
  const current = squad.members.find(matches);
  // Looks at the worker, not at the status of the entry. An entry that is kept retains its name,
  // responsibility and sponsorship; otherwise enlist checks the caller's own rights and starts a
  // fresh one. The change is spread last, so it wins over both.
  const canWork = current && workerOf(plane, squad, current)?.lifecycle === "ACTIVE";
  return withEntry(squad.members, matches, {
    ...(canWork ? current : enlist(plane, caller, workerId)),
    ...change,
  });
}

/**
 * The leader is enlisted as the first member, so leaderId points into members from the start.
 */
export const createSquad = (plane: ControlPlane, member: Member, settings: SquadSettings): StoredSquad =>
  plane.transaction(() => {
    const squad = squadTable.create(plane, member, "SquadCreated", {
      ...checkedFields(plane, member, settings),
      routingPolicyVersion: 1,
      ownerId: member.actorId,
      archivedAt: null,
      members: [enlist(plane, member, settings.leaderId)],
      humanMembers: [],
    });
    // The grants need the id of the new squad, so they come after it, within the same transaction.
    writeGrants(plane, member, squad.id, 0, settings.visibility === "WORKSPACE" ? [WORKSPACE_GRANT] : []);
    return squad;
  });

export const updateSquad = (
  plane: ControlPlane,
  member: Member,
  id: string,
  tag: string,
  settings: SquadSettings,
): StoredSquad =>
  plane.transaction(() => {
    const squad = requireSquad(plane, member, id, "UPDATE", tag);
    const { leaderId, routingStrategy, visibility } = settings;
    const changesLeader = leaderId !== squad.leaderId;
    // Goes up by one at most: from 3, a new leader together with a new strategy gives 4, and a new
    // description alone leaves 3. A former leader stays in the squad as a member.
    const changesRouting = changesLeader || routingStrategy !== squad.routingStrategy;
    const updated = squadTable.update(
      plane,
      member,
      { id: squad.id, tag, eventType: "SquadUpdated" },
      {
        ...checkedFields(plane, member, settings, squad),
        members: changesLeader ? withWorker(plane, member, squad, leaderId, { status: "ACTIVE" }) : undefined,
        routingPolicyVersion: squad.routingPolicyVersion + Number(changesRouting),
      },
    );
    const shares = visibility === "WORKSPACE";
    // Grants are written only when the visibility really changes.
    if (shares !== isShared(plane, squad.id)) setShared(plane, member, squad.id, shares);
    return updated;
  });

/**
 * Adds, changes or removes a worker, or hands it the lead. Whatever is changed, even just a
 * responsibility, raises routingPolicyVersion by one.
 */
export function setMember(
  plane: ControlPlane,
  caller: Member,
  id: string,
  workerId: string,
  tag: string,
  { role, ...membership }: SquadMemberChange,
): void {
  const squad = requireSquad(plane, caller, id, "MANAGE_MEMBERS", tag);
  const leads = role === "LEADER";
  // A new leader has to be active, and the current one can't be removed or made a plain member. To
  // replace it, another worker is given the LEADER role.
  if (leads ? membership.status !== "ACTIVE" : workerId === squad.leaderId)
    throw new ApiError(422, "SQUAD_LEADER_REQUIRED");
  const members =
    membership.status === "DISABLED"
      ? squad.members.filter((member) => member.workerId !== workerId)
      : withWorker(plane, caller, squad, workerId, membership);
  // If filtering removed nothing, the worker was no member to begin with.
  if (membership.status === "DISABLED" && members.length === squad.members.length) throw workerNotFound();
  squadTable.update(
    plane,
    caller,
    { id: squad.id, tag, eventType: "SquadMemberChanged" },
    { members, leaderId: leads ? workerId : undefined, routingPolicyVersion: squad.routingPolicyVersion + 1 },
  );
}

export function setHumanMember(
  plane: ControlPlane,
  caller: Member,
  id: string,
  actorId: string,
  tag: string,
  membership: SquadHumanMemberChange,
): void {
  const squad = requireSquad(plane, caller, id, "MANAGE_MEMBERS", tag);
  const matches = (human: { readonly actorId: string }) => human.actorId === actorId;
  // Called only for its check. Removal skips it, so taking somebody out doesn't depend on a
  // membership that can still be found.
  if (membership.status !== "DISABLED") getMember(plane, caller, actorId);
  // Disabling deletes the entry instead of marking it, which matters because allowedActions grants
  // VIEW for an entry of any status. Removing somebody who isn't listed is no error here, unlike
  // in setMember.
  const humanMembers =
    membership.status === "DISABLED"
      ? squad.humanMembers.filter((human) => !matches(human))
      : withEntry(squad.humanMembers, matches, { actorId, ...membership });
  squadTable.update(plane, caller, { id: squad.id, tag, eventType: "SquadMemberChanged" }, { humanMembers });
}

export function archiveSquad(plane: ControlPlane, member: Member, id: string, tag: string): void {
  const write = { id: requireSquad(plane, member, id, "ARCHIVE", tag).id, tag, eventType: "SquadArchived" };
  // Once this is set, allowedActions gives nobody USE, UPDATE, MANAGE_MEMBERS or ARCHIVE, and
  // RESTORE opens to those who manage the squad.
  squadTable.update(plane, member, write, { archivedAt: new Date(plane.now()).toISOString() });
}

/** It comes back without an organization that has been deleted meanwhile. */
export function restoreSquad(plane: ControlPlane, member: Member, id: string, tag: string): void {
  const squad = requireSquad(plane, member, id, "RESTORE", tag);
  // Another squad may have taken the name while this one was archived.
  requireFreeName(plane, member, squad.name);
  const { organizationId } = squad;
  const isKept = organizationId && plane.services(organizationTree)[0]?.(member, organizationId).length;
  squadTable.update(
    plane,
    member,
    { id: squad.id, tag, eventType: "SquadRestored" },
    { archivedAt: null, organizationId: isKept ? organizationId : null },
  );
}
