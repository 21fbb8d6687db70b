import type {
  ListedRoom,
  ParticipantRecord,
  RoomAttachment,
  RoomAvatarTarget,
  RoomMessage,
  RoomMessagePreview,
} from "@corvane/client-sdk/groupChats/records.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { findFile } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import type { Member } from "./access.ts";
import type { Appearances } from "./actors.ts";
import {
  filesOf,
  isShownTo,
  selectMessages,
  selectParticipants,
  type Participant,
  type Room,
  type StoredMessage,
} from "./store.ts";

const MAX_PREVIEW_LENGTH = 300;
const MAX_AVATARS = 9;
/** Lists say "99+" long before. */
const MAX_COUNTED_MESSAGES = 1000;

const isoTime = (time: number) => new Date(time).toISOString();

export const attachmentsOf = (plane: ControlPlane, roomId: string, sequence: number): RoomAttachment[] =>
  filesOf(plane, roomId, sequence).flatMap(({ fileId, picture }) => {
    const file = findFile(plane, fileId);
    if (!file) return [];
    const { id, fileName, mediaType, length, version } = file;
    return present({ id, fileName, mediaType, length, version, picture });
  });

export function messageView(
  plane: ControlPlane,
  reader: Member,
  message: StoredMessage,
  appearance: Appearances,
): RoomMessage {
  const { id, senderId, senderType, sequence, content, replyTo, details, createdAt, recalledAt } = message;
  const sender =
    senderType === "SYSTEM" ? { name: "" } : appearance(senderType, senderId, message.senderName);
  return present({
    id,
    clientMessageId: senderId === reader.actorId ? (message.clientMessageId ?? undefined) : undefined,
    senderId,
    senderType,
    senderName: sender.name,
    senderAvatarType: sender.type ?? (senderType === "SYSTEM" ? undefined : senderType),
    senderAvatarObjectId: sender.avatarObjectId,
    content,
    sequence,
    replyTo: replyTo ?? undefined,
    createdAt: isoTime(createdAt),
    recalledAt: recalledAt === null ? undefined : isoTime(recalledAt),
    attachments: recalledAt === null ? attachmentsOf(plane, message.roomId, sequence) : [],
    mentions: details.mentions ?? [],
    invitation: details.invitation,
    progress: details.progress,
  });
}

export function previewOf(
  plane: ControlPlane,
  message: StoredMessage,
  appearance: Appearances,
): RoomMessagePreview {
  const { id, sequence, senderId, senderType, content, createdAt, recalledAt } = message;
  return present({
    id,
    sequence,
    senderId,
    senderType,
    senderName: senderType === "SYSTEM" ? "" : appearance(senderType, senderId, message.senderName).name,
    content: content.slice(0, MAX_PREVIEW_LENGTH).toWellFormed(),
    attachmentNames: attachmentsOf(plane, message.roomId, sequence).map(({ fileName }) => fileName),
    createdAt: isoTime(createdAt),
    recalledAt: recalledAt === null ? undefined : isoTime(recalledAt),
  });
}

export function participantView(participant: Participant, appearance: Appearances): ParticipantRecord {
  const { id, type, targetId, role, nickname, joinedAt, readSequence } = participant;
  const { name, avatarObjectId } = appearance(type, targetId, participant.name);
  return present({
    id,
    target: { id: targetId, type },
    role,
    nickname,
    name,
    avatarObjectId,
    joinedAt: isoTime(joinedAt),
    readSequence,
  });
}

const countUnread = ({ sql }: ControlPlane, { id }: Room, { targetId, readSequence }: Participant) =>
  Number(
    sql.get`SELECT count(*) AS unread FROM (
      SELECT 1 FROM chat_messages WHERE room_id = ${id} AND sequence > ${readSequence}
        AND sender_id <> ${targetId} AND recalled_at IS NULL AND sender_type <> 'SYSTEM'
      LIMIT ${MAX_COUNTED_MESSAGES})`?.["unread"],
  );

export function roomView(
  plane: ControlPlane,
  reader: Member,
  room: Room,
  own: Participant | undefined,
  appearance: Appearances,
): ListedRoom {
  const isDirect = room.kind === "DIRECT";
  const shown = selectParticipants(
    plane,
    fragment`room_id = ${room.id} AND (${Number(!isDirect)} OR target_id <> ${reader.actorId})
      ORDER BY joined_at, rowid LIMIT ${MAX_AVATARS}`,
  );
  const avatarTargets = shown.map(({ type, targetId, name }): RoomAvatarTarget => {
    const { name: label, avatarObjectId } = appearance(type, targetId, name);
    return present({ id: targetId, type, label, avatarObjectId });
  });
  const [latest] = selectMessages(
    plane,
    fragment`room_id = ${room.id} AND ${isShownTo(reader.actorId)} ORDER BY sequence DESC LIMIT 1`,
  );
  const total = plane.sql.get`SELECT count(*) AS total FROM chat_participants WHERE room_id = ${room.id}`;
  return present({
    id: room.id,
    kind: room.kind,
    title: (isDirect && avatarTargets[0]?.label) || room.title,
    description: room.description,
    visibility: room.visibility,
    invocationPolicy: room.invocationPolicy,
    coordinator: room.coordinator,
    unreadCount: own ? countUnread(plane, room, own) : 0,
    version: room.version,
    updatedAt: isoTime(room.updatedAt),
    preference: {
      muted: own?.muted === 1,
      pinned: own?.pinned === 1,
      nickname: own?.nickname ?? "",
    },
    readSequence: own?.readSequence ?? room.latestSequence,
    latestSequence: room.latestSequence,
    mentioned: own !== undefined && own.mentionSequence > own.readSequence,
    currentRole: own?.role,
    participantCount: Number(total?.["total"]),
    latestMessage: latest && previewOf(plane, latest, appearance),
    avatarTargets,
    avatarObjectIds: avatarTargets.flatMap(({ avatarObjectId }) => avatarObjectId ?? []),
  });
}
