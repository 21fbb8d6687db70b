/*
 * Decides who may see a chat room and who may act in it, and sends the events that tell clients of
 * a change. The require functions build on one another: reading needs a room that opens, taking
 * part needs a participant's row as well, and managing needs a role above MEMBER. Whoever can't
 * read gets a 404, and whoever reads but may not act gets a 403, so a refusal doesn't give away a
 * hidden room.
 */
import { appendEvent } from "../events/eventLog.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { findParticipant, findRoom, type Participant, type Room } from "./store.ts";

export type Member = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId">;

export interface OpenRoom {
  readonly room: Room;
  /** Absent while the member only reads a workspace room. */
  readonly own?: Participant | undefined;
}

const roomNotFound = () => new ApiError(404, "GROUPCHAT_NOT_FOUND");
export const accessDenied = () => new ApiError(403, "GROUPCHAT_ACCESS_DENIED");

export const isParticipant = (plane: ControlPlane, roomId: string, actorId: string): boolean =>
  findParticipant(plane, roomId, "MEMBER", actorId) !== undefined;

/** To everybody else the room doesn't exist. */
export function openRoom(plane: ControlPlane, member: Member, roomId: string): OpenRoom | undefined {
  // The id is put in lower case, so an id in capitals finds the same room.
  const room = findRoom(plane, member.workspaceId, roomId.toLowerCase());
  if (!room) return undefined;
  const own = findParticipant(plane, room.id, "MEMBER", member.actorId);
  if (own) return { room, own };
  // Asked only after no participant's row was found, so somebody who was added again gets in even
  // if an old removal is still stored.
  const wasRemoved = plane.sql
    .get`SELECT 1 FROM chat_removals WHERE room_id = ${room.id} AND actor_id = ${member.actorId}`;
  // A direct room stays closed to outsiders whatever its visibility says. The result has no
  // participant, which is how requireParticipation tells a reader from a member.
  return room.visibility === "WORKSPACE" && room.kind === "GROUP" && !wasRemoved ? { room } : undefined;
}

export function requireReadable(plane: ControlPlane, member: Member, roomId: string): OpenRoom {
  const open = openRoom(plane, member, roomId);
  if (!open) throw roomNotFound();
  return open;
}

export function requireParticipation(
  plane: ControlPlane,
  member: Member,
  roomId: string,
): Required<OpenRoom> {
  const { room, own } = requireReadable(plane, member, roomId);
  if (!own) throw accessDenied();
  return { room, own };
}

/**
 * Tests for what a manager is not, so a role that is added later would count as a manager's.
 */
export const isManager = ({ role }: Pick<Participant, "role">): boolean => role !== "MEMBER";

export function requireManager(plane: ControlPlane, member: Member, roomId: string): Required<OpenRoom> {
  const open = requireParticipation(plane, member, roomId);
  if (!isManager(open.own)) throw accessDenied();
  return open;
}

/** Delivered only to those who take part when it is delivered. */
export function announceRoom(
  plane: ControlPlane,
  scope: WorkspaceScope,
  room: Pick<Room, "id" | "latestSequence">,
  eventType: string,
  payload?: Readonly<Record<string, unknown>>,
  targetUserId?: string,
): void {
  const { tenantId, workspaceId } = scope;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: "group_chat",
      aggregateId: room.id,
      aggregateVersion: room.latestSequence,
      eventType,
      payload,
    },
  );
}

/** Tells one member that a room has come into their list, or that what they see has changed. */
export function announceToMember(
  plane: ControlPlane,
  { tenantId, workspaceId }: WorkspaceScope,
  actorId: string,
  eventType: "GROUPCHAT_CREATED" | "GROUPCHAT_INVITED" | "WORK_MESSAGE_VISIBILITY_CHANGED",
  groupId: string,
): void {
  // Events about the list of rooms and events about what is visible belong to different
  // aggregates. Both are keyed by the person instead of the room and carry version 0.
  const isDirectory = eventType !== "WORK_MESSAGE_VISIBILITY_CHANGED";
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId: actorId },
    {
      aggregateType: isDirectory ? "work_message_directory" : "work_message",
      aggregateId: actorId,
      aggregateVersion: 0,
      eventType,
      payload: { groupId },
    },
  );
}
