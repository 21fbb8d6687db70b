/*
 * Turns stored rooms, participants and messages into the records that one reader gets. Names and
 * avatars come from `appearance`, which is handed the stored name along with the type and id, and
 * times become ISO strings. A message is built with its attachments and a preview of what it
 * replies to. For a list of rooms, the counts, the reader's own rows and the latest messages are
 * each fetched with one query for all rooms, and then joined in memory by room id.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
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
import { allRows, fragment } from "../storage/fragments.ts";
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

/**
 * Takes milliseconds, and throws a RangeError if they aren't a valid time.
 */
const isoTime = (time: number) => new Date(time).toISOString();

/**
 * In the stored order. The result can be shorter than the stored list, since files that are no
 * longer found are skipped.
 */
export const attachmentsOf = (plane: ControlPlane, roomId: string, sequence: number): RoomAttachment[] =>
  filesOf(plane, roomId, sequence).flatMap(({ fileId, picture }) => {
    const file = findFile(plane, fileId);
    if (!file) return [];
    const { id, mediaType, length, version } = file;
    // The record leaves the field undefined where the file has null.
    const replaces = file.replaces ?? undefined;
    const fileName = visibleFileName(file.fileName);
    return present({ id, fileName, mediaType, length, version, picture, replaces });
  });

/**
 * Undefined if the message replies to nothing or was itself recalled, and also if the reader has
 * hidden the quoted message or it isn't in this room.
 */
function quotedPreview(
  plane: ControlPlane,
  { actorId }: Member,
  { roomId, replyTo, recalledAt }: StoredMessage,
  appearance: Appearances,
): RoomMessagePreview | undefined {
  if (replyTo === null || recalledAt !== null) return undefined;
  const [quoted] = selectMessages(
    plane,
    fragment`room_id = ${roomId} AND id = ${replyTo} AND ${isShownTo(actorId)}`,
  );
  if (!quoted) return undefined;
  // A recalled message is still quoted, marked by its `recalledAt`, but without the names of its
  // files.
  const files = quoted.recalledAt === null ? attachmentsOf(plane, roomId, quoted.sequence) : [];
  return previewOf(
    quoted,
    files.map(({ fileName }) => fileName),
    appearance,
  );
}

/**
 * The same message differs by reader: only its sender gets `clientMessageId` and `userText` back.
 * After a recall the attachments, the quote and `forwardedFrom` are withheld from everybody.
 */
export function messageView(
  plane: ControlPlane,
  reader: Member,
  message: StoredMessage,
  appearance: Appearances,
): RoomMessage {
  const { id, senderId, senderType, sequence, content, replyTo, details, createdAt, recalledAt } = message;
  // System messages have no actor to look up, so they get a blank name and no avatar type.
  const sender =
    senderType === "SYSTEM" ? { name: "" } : appearance(senderType, senderId, message.senderName);
  return present({
    id,
    clientMessageId: senderId === reader.actorId ? (message.clientMessageId ?? undefined) : undefined,
    userText: senderId === reader.actorId ? details.userText : undefined,
    senderId,
    senderType,
    senderName: sender.name,
    senderAvatarType: sender.type ?? (senderType === "SYSTEM" ? undefined : senderType),
    senderAvatarObjectId: sender.avatarObjectId,
    content,
    sequence,
    replyTo: replyTo ?? undefined,
    quoted: quotedPreview(plane, reader, message, appearance),
    createdAt: isoTime(createdAt),
    recalledAt: recalledAt === null ? undefined : isoTime(recalledAt),
    attachments: recalledAt === null ? attachmentsOf(plane, message.roomId, sequence) : [],
    mentions: details.mentions ?? [],
    invitation: details.invitation,
    progress: details.progress,
    writtenAt: details.writtenAt === undefined ? undefined : isoTime(details.writtenAt),
    forwardedFrom: recalledAt === null ? details.forwardedFrom : undefined,
    textKind: details.textKind,
  });
}

/**
 * The caller passes the attachment names, because `roomViews` already has the file ids from its
 * joint query and needn't ask again for each room.
 */
export function previewOf(
  message: StoredMessage,
  attachmentNames: readonly string[],
  appearance: Appearances,
): RoomMessagePreview {
  const { id, sequence, senderId, senderType, content, createdAt, recalledAt } = message;
  return present({
    id,
    sequence,
    senderId,
    senderType,
    senderName: senderType === "SYSTEM" ? "" : appearance(senderType, senderId, message.senderName).name,
    content: previewText(content, MAX_PREVIEW_LENGTH),
    attachmentNames,
    createdAt: isoTime(createdAt),
    recalledAt: recalledAt === null ? undefined : isoTime(recalledAt),
    invitation: message.details.invitation,
    textKind: message.details.textKind,
  });
}

export function participantView(participant: Participant, appearance: Appearances): ParticipantRecord {
  const { id, type, targetId, role, nickname, joinedAt, readSequence } = participant;
  // The name from the time of joining goes along with the lookup; the nickname stays a field of
  // its own.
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

/**
 * A row of the query in `factsOf`. `shown` and `fileIds` are still JSON text, which `roomViews`
 * parses.
 */
interface RoomFacts {
  readonly participantCount: number;
  /**
   * Stops at `MAX_COUNTED_MESSAGES`: 5000 unread messages give 1000.
   */
  readonly unreadCount: number;
  /**
   * The newest message that the reader hasn't hidden, even if it was recalled. Null if there is
   * none.
   */
  readonly latestId: string | null;
  /**
   * "[]" when there is no latest message, as the aggregate over no rows is an empty array.
   */
  readonly fileIds: string;
  /** The first participants, without the reader in a direct room. */
  readonly shown: string;
}

/** Asked for all rooms at once: people have hundreds, and their lists load with every message. */
function factsOf(plane: ControlPlane, { actorId }: Member, roomIds: readonly string[]) {
  // The inner SELECT makes one row for each room id, and the outer one builds on its `latestId`.
  // The LEFT JOIN keeps rooms in which the reader has no row; `own.read_sequence` is null there,
  // so the comparison matches nothing and the count is 0. The LIMIT sits inside the counted
  // subquery, since outside it would limit the single result row and not the counting.
  const rows = allRows(
    plane,
    fragment`SELECT *, (SELECT json_group_array(json_array(type, target_id, name))
        FROM (SELECT type, target_id, name FROM chat_participants AS participant WHERE room_id = roomId
          AND (target_id <> ${actorId} OR (SELECT kind FROM chat_rooms WHERE id = roomId) <> 'DIRECT')
          ORDER BY participant.rowid LIMIT ${MAX_AVATARS})) AS shown,
        (SELECT json_group_array(file_id) FROM chat_files JOIN chat_messages USING (room_id, sequence)
        WHERE id = latestId) AS fileIds
      FROM (SELECT room.value AS roomId,
        (SELECT count(*) FROM chat_participants WHERE room_id = room.value) AS participantCount,
        (SELECT id FROM chat_messages AS message WHERE room_id = room.value AND ${isShownTo(actorId)}
          ORDER BY sequence DESC LIMIT 1) AS latestId,
        (SELECT count(*) FROM (SELECT 1 FROM chat_messages WHERE room_id = room.value
          AND sequence > own.read_sequence AND sender_id <> ${actorId}
          AND recalled_at IS NULL AND sender_type <> 'SYSTEM' LIMIT ${MAX_COUNTED_MESSAGES})) AS unreadCount
        FROM json_each(${JSON.stringify(roomIds)}) AS room LEFT JOIN chat_participants AS own
          ON own.room_id = room.value AND own.type = 'MEMBER' AND own.target_id = ${actorId})`,
  );
  return new Map(rows.map((row) => [row["roomId"] as string, row as unknown as RoomFacts]));
}

/**
 * The result has the order and length of `rooms`. Beyond the joint queries, files are looked up
 * one by one, but just those of each latest message.
 */
export function roomViews(
  plane: ControlPlane,
  reader: Member,
  rooms: readonly Room[],
  appearance: Appearances,
): ListedRoom[] {
  const ids = JSON.stringify(rooms.map(({ id }) => id));
  const facts = factsOf(
    plane,
    reader,
    rooms.map(({ id }) => id),
  );
  // No entry for a reader who can see a room without having joined it, so everything taken from
  // `own` below needs a fallback.
  const ownOf = new Map(
    selectParticipants(
      plane,
      fragment`room_id IN (SELECT value FROM json_each(${ids})) AND type = 'MEMBER'
        AND target_id = ${reader.actorId}`,
    ).map((own) => [own.roomId, own]),
  );
  // Null ids of rooms without a visible message fall away here.
  const latestIds = [...facts.values()].flatMap(({ latestId }) => latestId ?? []);
  // There is at most one latest message for each room, so no entry overwrites another.
  const latestOf = new Map(
    selectMessages(plane, fragment`id IN (SELECT value FROM json_each(${JSON.stringify(latestIds)}))`).map(
      (message) => [message.roomId, message],
    ),
  );
  return rooms.map((room) => {
    const [own, latest, fact] = [ownOf.get(room.id), latestOf.get(room.id), facts.get(room.id)];
    const isDirect = room.kind === "DIRECT";
    // The tuple has the order of `json_array` in `factsOf`: type, target id, name. Change both
    // together.
    const shown = JSON.parse(fact?.shown ?? "[]") as [RoomAvatarTarget["type"], string, string][];
    const avatarTargets = shown.map(([type, id, name]): RoomAvatarTarget => {
      const { name: label, avatarObjectId } = appearance(type, id, name);
      return present({ id, type, label, avatarObjectId });
    });
    const fileIds = JSON.parse(fact?.fileIds ?? "[]") as string[];
    const attachmentNames = fileIds.flatMap(
      (id) => visibleFileName(findFile(plane, id)?.fileName ?? "") || [],
    );
    // A direct room is titled with the label of its other side, which is the first target because
    // the query leaves the reader out; the stored title is the fallback. A reader without a
    // participant row gets no unread messages, and the latest sequence as read position.
    return present({
      id: room.id,
      kind: room.kind,
      title: (isDirect && avatarTargets[0]?.label) || room.title,
      description: room.description,
      visibility: room.visibility,
      invocationPolicy: room.invocationPolicy,
      coordinator: room.coordinator,
      unreadCount: own ? (fact?.unreadCount ?? 0) : 0,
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
      addressedSequence: own?.addressedSequence,
      currentRole: own?.role,
      participantCount: fact?.participantCount ?? 0,
      latestMessage: latest && previewOf(latest, attachmentNames, appearance),
      avatarTargets,
      avatarObjectIds: avatarTargets.flatMap(({ avatarObjectId }) => avatarObjectId ?? []),
    });
  });
}

/**
 * The cast holds because one room in gives one view out.
 */
export const roomView = (
  plane: ControlPlane,
  reader: Member,
  room: Room,
  appearance: Appearances,
): ListedRoom => roomViews(plane, reader, [room], appearance)[0] as ListedRoom;
