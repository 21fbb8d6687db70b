/*
 * Keeps the participant rows of chat rooms: who is in, in which role, and who was taken out by
 * somebody else. The operations that start from a room id check the caller's rights first, then
 * write the rows and announce the change, all within one transaction. They share insertParticipant
 * with joining and room creation; it checks neither rights nor the candidate, so its callers
 * settle both beforehand. A removal by another person leaves a row in chat_removals, which the
 * next insertion of that person deletes.
 */
import type {
  ParticipantRecord,
  ParticipantTarget,
  RoomMessage,
  RoomRole,
} from "@corvane/client-sdk/groupChats/records.ts";
import { createTranslator } from "@corvane/localization";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { fragment } from "../storage/fragments.ts";
import {
  accessDenied,
  announceRoom,
  announceToMember,
  isManager,
  requireManager,
  requireParticipation,
} from "./access.ts";
import { createAppearances, requireCandidate } from "./actors.ts";
import { appendMessage } from "./append.ts";
import { searchTextOf } from "./searchText.ts";
import { findParticipant, selectMessages, selectParticipants, type Participant, type Room } from "./store.ts";
import { participantView } from "./views.ts";

/**
 * Compared with the stored count before an insertion: at 999 one more gets in, at 1000
 * addParticipant refuses.
 */
const MAX_PARTICIPANTS = 1000;
/** People who are added one after another are announced together. */
const JOINT_INVITATION_MS = 60_000;

const participantNotFound = () => new ApiError(404, "GROUPCHAT_PARTICIPANT_NOT_FOUND");

export function insertParticipant(
  plane: ControlPlane,
  room: Room,
  { type, id, name }: ParticipantTarget & { readonly name: string },
  role: RoomRole,
): Participant {
  // A member starts with the read position at the room's latest sequence: joining at 42 leaves
  // only 43 and later beyond it. Other types start at 0.
  plane.sql.run`INSERT INTO chat_participants
      (id, room_id, workspace_id, type, target_id, name, role, read_sequence, joined_at)
    VALUES (${newId()}, ${room.id}, ${room.workspaceId}, ${type}, ${id}, ${name}, ${role},
      ${type === "MEMBER" ? room.latestSequence : 0}, ${plane.now()})`;
  // Being in the room again cancels an earlier removal. Otherwise listRooms would go on hiding the
  // open room from this person after they leave of their own accord.
  plane.sql.run`DELETE FROM chat_removals WHERE room_id = ${room.id} AND actor_id = ${id}`;
  // Read back so that callers get the whole stored row, including columns the INSERT doesn't name.
  // The cast relies on that INSERT having succeeded.
  return findParticipant(plane, room.id, type, id) as Participant;
}

/** Whoever writes into a workspace room takes part in it from then on. */
export function joinRoom(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  room: Room,
  target: ParticipantTarget,
): Participant {
  // Joining this way gives the plain MEMBER role and writes no invitation message.
  const joined = insertParticipant(plane, room, requireCandidate(plane, caller, target), "MEMBER");
  announceToMember(plane, caller, caller.actorId, "GROUPCHAT_CREATED", room.id);
  return joined;
}

/**
 * Writes the system message about a new participant, or extends the previous one. If Ann is added
 * at 0 s and Ben at 40 s, one message names both; Cem at 70 s gets a new one, because the time
 * counts from the first addition and the update leaves it unchanged.
 */
function announceInvitation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  room: Room,
  { type, id, name }: ParticipantTarget & { readonly name: string },
): void {
  const inviter = createAppearances(plane, caller)("MEMBER", caller.actorId, "");
  const [latest] = selectMessages(plane, fragment`room_id = ${room.id} ORDER BY sequence DESC LIMIT 1`);
  // Only the newest message of the room qualifies, so anything written in between ends the series.
  // The sender id matches because the system message below is stored under the inviter's id.
  const isJoint =
    latest?.senderId === caller.actorId &&
    latest.details.invitation !== undefined &&
    plane.now() - latest.createdAt < JOINT_INVITATION_MS;
  const earlier = isJoint ? latest.details.invitation : undefined;
  // Names cover participants of every type, ids only members.
  const invitation: NonNullable<RoomMessage["invitation"]> = {
    inviterName: inviter.name,
    invitedMemberIds: [...(earlier?.invitedMemberIds ?? []), ...(type === "MEMBER" ? [id] : [])],
    invitedNames: [...(earlier?.invitedNames ?? []), name],
  };
  const content = createTranslator(caller.locale)("groupInvitation.added", {
    name: inviter.name,
    names: invitation.invitedNames.join(", "),
  });
  const announced = { invitation: true, ...(type === "MEMBER" && { invitedMemberId: id }) };
  if (!isJoint) {
    const system = { senderType: "SYSTEM", senderId: caller.actorId, senderName: inviter.name } as const;
    appendMessage(plane, caller, room, { ...system, content, details: { invitation } }, announced);
    return;
  }
  // The message keeps its id and sequence, so it stays in its place. The search text is rebuilt
  // with the content, or the added names couldn't be found.
  plane.sql.run`UPDATE chat_messages SET content = ${content}, details = ${JSON.stringify({ invitation })},
      search_text = ${searchTextOf({ ...latest, content })} WHERE room_id = ${room.id} AND sequence = ${latest.sequence}`;
  announceRoom(plane, caller, room, "GROUPCHAT_MESSAGE_ADDED", {
    messageId: latest.id,
    sequence: latest.sequence,
    ...announced,
  });
}

/** Adding somebody who is there already changes nothing. */
export function addParticipant(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  { role, ...target }: ParticipantTarget & { readonly role: "ADMIN" | "MEMBER" },
): ParticipantRecord {
  return plane.transaction<ParticipantRecord>(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    if (room.kind === "DIRECT") throw new ApiError(409, "GROUPCHAT_DIRECT_PARTICIPANTS_FIXED");
    // Any participant may add plain members; handing out ADMIN takes a manager.
    if (role === "ADMIN" && !isManager(own)) throw accessDenied();
    const candidate = requireCandidate(plane, caller, target);
    const appearance = createAppearances(plane, caller);
    const present = findParticipant(plane, room.id, candidate.type, candidate.id);
    // Comes before the count, so that repeating a request succeeds even in a full room. The
    // present role stays, whatever role was asked for.
    if (present) return participantView(present, appearance);
    const total = plane.sql.get`SELECT count(*) AS total FROM chat_participants WHERE room_id = ${room.id}`;
    if (Number(total?.["total"]) >= MAX_PARTICIPANTS) throw new ApiError(409, "GROUPCHAT_FULL");
    const added = insertParticipant(plane, room, candidate, role);
    if (candidate.type === "MEMBER")
      announceToMember(plane, caller, candidate.id, "GROUPCHAT_INVITED", room.id);
    announceInvitation(plane, caller, room, candidate);
    return participantView(added, appearance);
  });
}

/** People may leave; managers may take out everybody but the owner. */
export function removeParticipant(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  targetId: string,
  type: string,
): void {
  plane.transaction(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    const participant = findParticipant(plane, room.id, type, targetId);
    if (!participant) throw participantNotFound();
    if (room.kind === "DIRECT") throw new ApiError(409, "GROUPCHAT_DIRECT_PARTICIPANTS_FIXED");
    // The owner is refused even when leaving on their own. Everybody else may remove their own
    // row, and needs to be a manager for another's.
    if (participant.role === "OWNER" || (participant.id !== own.id && !isManager(own))) throw accessDenied();
    plane.sql.run`DELETE FROM chat_participants WHERE id = ${participant.id}`;
    if (type === "MEMBER") {
      const target = { type: "GROUP_CHAT", id: room.id };
      plane.service(notifier).withdraw(room.workspaceId, { target }, targetId);
      // Only a removal by somebody else is remembered. Those who leave by themselves can still
      // find an open room in the list.
      if (participant.id !== own.id)
        plane.sql.run`INSERT INTO chat_removals VALUES (${room.id}, ${targetId}) ON CONFLICT DO NOTHING`;
      announceToMember(plane, caller, targetId, "WORK_MESSAGE_VISIBILITY_CHANGED", room.id);
    }
    announceRoom(plane, caller, room, "GROUPCHAT_PARTICIPANTS_UPDATED", { removedId: targetId });
  });
}

export function updateRole(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  id: string,
  type: string,
  role: "ADMIN" | "MEMBER",
): ParticipantRecord {
  return plane.transaction<ParticipantRecord>(() => {
    const { room } = requireManager(plane, caller, roomId);
    // The id may be that of the participant row or of the member behind it, which is why the
    // announcement below takes targetId from the row found.
    const [participant] = selectParticipants(
      plane,
      fragment`room_id = ${room.id} AND type = ${type} AND (target_id = ${id} OR id = ${id})`,
    );
    if (!participant || type !== "MEMBER") throw participantNotFound();
    if (participant.role === "OWNER") throw accessDenied();
    plane.sql.run`UPDATE chat_participants SET role = ${role} WHERE id = ${participant.id}`;
    announceRoom(plane, caller, room, "GROUPCHAT_PARTICIPANTS_UPDATED", { changedId: participant.targetId });
    // The row was read before the UPDATE, so the new role is laid over it instead of reading it
    // again.
    return participantView({ ...participant, role }, createAppearances(plane, caller));
  });
}
