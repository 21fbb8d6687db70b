/*
 * Writes one message into a room and updates everything that hangs on it: the room's counter, the
 * files, the marks of those addressed, and the event for clients. The sequence is drawn first,
 * because the message, its files, the marks and the event all refer to it. Nothing is checked
 * here, neither rights nor whether the message was sent before.
 */
import { mentionsMember } from "@corvane/client-sdk/messages/groupMentions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { newId } from "../ids.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { announceRoom } from "./access.ts";
import { createAppearances } from "./actors.ts";
import { findMentions } from "./mentions.ts";
import { searchTextOf } from "./searchText.ts";
import { participantsOf, saveFiles, type MessageDetails, type Room, type StoredMessage } from "./store.ts";

export interface NewMessage {
  readonly senderType: StoredMessage["senderType"];
  readonly senderId: string;
  readonly senderName: string;
  readonly content: string;
  readonly clientMessageId?: string | undefined;
  readonly replyTo?: string | undefined;
  readonly fileIds?: readonly string[];
  readonly details?: MessageDetails;
}

/** Gives the message its place in the room. Call it in a transaction that has checked everything. */
export function appendMessage(
  plane: ControlPlane,
  scope: WorkspaceScope,
  room: Room,
  message: NewMessage,
  announced?: Readonly<Record<string, unknown>>,
): StoredMessage {
  const { sql, now } = plane;
  const { senderType, senderId, senderName, content, clientMessageId = null, replyTo = null } = message;
  const participants = participantsOf(plane, room);
  // A system message mentions nobody, even if a name in its text looks like a mention.
  const mentions =
    senderType === "SYSTEM" ? [] : findMentions(content, room, participants, createAppearances(plane, scope));
  const details = present({ ...message.details, mentions });
  const createdAt = now();
  // Raises the counter and reads it in one statement, so two messages can't get the same place:
  // from 7 the room goes to 8, and this message is number 8. The room that was passed in still
  // says 7, which is why the event below is given the new number.
  const counted = sql.get`UPDATE chat_rooms SET latest_sequence = latest_sequence + 1, updated_at = ${createdAt}
    WHERE id = ${room.id} RETURNING latest_sequence AS sequence`;
  const sequence = Number(counted?.["sequence"]);
  const id = newId();
  const searchText = searchTextOf({ senderType, senderId, senderName, content, details, sequence });
  sql.run`INSERT INTO chat_messages (room_id, sequence, id, sender_type, sender_id, sender_name,
      client_message_id, content, reply_to, details, created_at, search_text)
    VALUES (${room.id}, ${sequence}, ${id}, ${senderType}, ${senderId}, ${senderName}, ${clientMessageId},
      ${content}, ${replyTo}, ${JSON.stringify(details)}, ${createdAt}, ${searchText})`;
  if (message.fileIds?.length) saveFiles(plane, room.id, sequence, message.fileIds);
  // Stays empty without a reply, and also when the message replied to can't be found. Then only
  // mentions address anybody.
  const answered = replyTo && sql.get`SELECT sender_id AS id FROM chat_messages WHERE id = ${replyTo}`;
  for (const { id: participantId, type, targetId } of participants) {
    if (type !== "MEMBER" || targetId === senderId) continue;
    const isMentioned = mentionsMember(mentions, targetId);
    // A reply moves the first mark alone. If message 8 answers somebody last mentioned in 5
    // without mentioning them, they get addressed 8 and keep mention 5, since iif writes the old
    // value back.
    if (isMentioned || (answered && answered["id"] === targetId))
      sql.run`UPDATE chat_participants SET addressed_sequence = ${sequence},
        mention_sequence = iif(${Number(isMentioned)}, ${sequence}, mention_sequence) WHERE id = ${participantId}`;
  }
  announceRoom(plane, scope, { id: room.id, latestSequence: sequence }, "GROUPCHAT_MESSAGE_ADDED", {
    messageId: id,
    sequence,
    ...announced,
  });
  return {
    roomId: room.id,
    sequence,
    id,
    senderType,
    senderId,
    senderName,
    clientMessageId,
    content,
    replyTo,
    details,
    createdAt,
    recalledAt: null,
  };
}
