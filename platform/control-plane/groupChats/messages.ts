/*
 * Stores messages from members and workers, and handles what happens to them later: progress,
 * recall, hiding, read marks and pins. Functions that take a room id check the caller's access
 * inside a transaction, then change rows and tell the room or its observers before it ends.
 * updateProgress takes a Room instead and makes no access check of its own. Repeated posts are
 * recognised by sender and client message id, and messages are addressed by room and sequence.
 * Rows are not removed here: recall empties them, and deletion only hides them from one
 * participant.
 */
import { storedUserText } from "@corvane/client-sdk/text/namedAddresses.ts";
import {
  MAX_ROOM_MESSAGE_LENGTH,
  type GroupChatSendBody,
  type GroupChatSendReceipt,
  type MessageProgress,
  type RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import { hasWaited } from "@corvane/client-sdk/schedules/waited.ts";
import type { WorkMessageDeletionResult } from "@corvane/client-sdk/groupChats/selections.ts";
import { memberTimeZone } from "../account/services.ts";
import { postedAnswer } from "../executions/postedAnswers.ts";
import { deleteUnusedUploads } from "../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import {
  accessDenied,
  announceRoom,
  isManager,
  requireParticipation,
  requireReadable,
  type Member,
} from "./access.ts";
import { createAppearances } from "./actors.ts";
import { appendMessage } from "./append.ts";
import { requireFiles } from "./files.ts";
import { joinRoom } from "./participants.ts";
import { recallObservers, roomMessageObservers, type WorkerMessage } from "./services.ts";
import {
  fileIdsOf,
  findMessage,
  findParticipant,
  saveFiles,
  selectMessages,
  type MessageDetails,
  type Room,
  type StoredMessage,
} from "./store.ts";
import { messageView } from "./views.ts";

export const messageNotFound = () => new ApiError(404, "GROUPCHAT_MESSAGE_NOT_FOUND");

/**
 * The sender is part of the key, so two senders can use the same client message id in one room
 * without getting each other's message.
 */
const findSent = (plane: ControlPlane, roomId: string, senderId: string, clientMessageId: string) =>
  selectMessages(
    plane,
    fragment`room_id = ${roomId} AND sender_id = ${senderId} AND client_message_id = ${clientMessageId}`,
  )[0];

const viewFor = (plane: ControlPlane, scope: Member, message: StoredMessage) =>
  messageView(plane, scope, message, createAppearances(plane, scope));

/** Only the control plane itself writes these. Some readers look past white space. */
const RESERVED = /^\s*cvn-(?:execution-result|forwarded-record|group-chat-event|owner-notice):/i;

/** Keeps what a worker has written as the text that it is: an invisible space stops every reader. */
export const asPlainText = (content: string): string =>
  RESERVED.test(content) ? `\u200b${content}`.slice(0, MAX_ROOM_MESSAGE_LENGTH).toWellFormed() : content;

/**
 * storeMessage takes isChecked out and spreads the remaining fields into the stored details.
 */
interface MessageOrigin extends Pick<MessageDetails, "forwardedFrom" | "textKind"> {
  /** The control plane has written the text, or checked it when it was first sent. */
  readonly isChecked?: boolean;
}

/** A repeated message, also one from a desktop that never saw the response, returns what is stored. */
export function storeMessage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  body: GroupChatSendBody,
  { isChecked = false, ...details }: MessageOrigin = {},
): GroupChatSendReceipt {
  const { clientMessageId, content, userText, replyTo, fileIds, waitedMs = 0 } = body;
  // A member's reserved text is refused, whereas a worker's is defused by asPlainText. Only the
  // start counts: the same marker after a first word passes.
  if (!isChecked && RESERVED.test(content)) throw new ApiError(400, "GROUPCHAT_MESSAGE_RESERVED");
  return plane.transaction<GroupChatSendReceipt>(() => {
    const opened = requireReadable(plane, caller, roomId);
    const { room } = opened;
    // Looked up before the content, reply and file checks, so a retry gets its stored message even
    // if those would now fail. Its trigger lists are empty because the observers ran when the
    // message was first stored.
    const earlier = findSent(plane, room.id, caller.actorId, clientMessageId);
    if (earlier)
      return { message: viewFor(plane, caller, earlier), agentTriggers: [], orchestrationRuns: [] };
    // Files alone make a valid message; only the lack of both text and files is refused.
    if (content === "" && fileIds.length === 0) throw new ApiError(400, "GROUPCHAT_MESSAGE_EMPTY");
    if (replyTo !== undefined && !findMessage(plane, room.id, replyTo)) throw messageNotFound();
    requireFiles(plane, caller, fileIds);
    // A reader who is not yet a participant joins by sending.
    const own = opened.own ?? joinRoom(plane, caller, room, { id: caller.actorId, type: "MEMBER" });
    const { name } = createAppearances(plane, caller)("MEMBER", caller.actorId, own.name);
    const now = plane.now();
    // The body gives a duration, not a time, so the sender's clock does not matter: 60000 ms
    // waited at now = 1000000 gives 940000. The time is stored only if hasWaited, given the
    // member's time zone, says so.
    const writtenAt = now - waitedMs;
    const hasAge = hasWaited(writtenAt, now, plane.service(memberTimeZone)(caller));
    const stored = appendMessage(plane, caller, room, {
      senderType: "MEMBER",
      senderId: caller.actorId,
      senderName: name,
      content,
      clientMessageId,
      replyTo,
      fileIds,
      details: {
        ...details,
        userText: storedUserText({ text: content, userText }),
        writtenAt: hasAge ? writtenAt : undefined,
      },
    });
    const message = viewFor(plane, caller, stored);
    // Observers run inside the transaction, so one that throws also undoes the message. What they
    // start is merged into the receipt.
    const started = plane
      .services(roomMessageObservers)
      .map((observe) => observe(caller, room, message, body));
    return {
      message,
      agentTriggers: started.flatMap(({ agentTriggers }) => agentTriggers),
      orchestrationRuns: started.flatMap(({ orchestrationRuns }) => orchestrationRuns),
    };
  });
}

export function postAsWorker(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  { type, id, content, omissions, replyTo, fileIds = [], progress, key }: WorkerMessage,
): RoomMessage {
  return plane.transaction<RoomMessage>(() => {
    // It is the caller who must take part in the room; the worker is not checked here.
    const { room } = requireParticipation(plane, caller, roomId);
    // Without a key there is nothing to recognise a repeat by, and each call stores a new message.
    const earlier = key === undefined ? undefined : findSent(plane, room.id, id, key);
    if (earlier) return viewFor(plane, caller, earlier);
    requireFiles(plane, caller, fileIds);
    const { text, fileIds: added } = postedAnswer(
      plane,
      caller,
      { type: "ACTOR", id: caller.actorId },
      { text: content, omissions, locale: caller.locale },
      MAX_ROOM_MESSAGE_LENGTH,
    );
    // The participant's name serves as a fallback for the lookup and is empty if the worker is not
    // in the room.
    const known = findParticipant(plane, room.id, type, id)?.name ?? "";
    const { name } = createAppearances(plane, caller)(type, id, known);
    // The sender type is AGENT for either kind of worker; the given type serves only to find the
    // name. asPlainText comes after postedAnswer, so it sees the text that is really stored.
    const stored = appendMessage(plane, caller, room, {
      senderType: "AGENT",
      senderId: id,
      senderName: name,
      content: asPlainText(text),
      clientMessageId: key,
      replyTo,
      fileIds: [...added, ...fileIds],
      details: { progress },
    });
    return viewFor(plane, caller, stored);
  });
}

export function updateProgress(
  plane: ControlPlane,
  scope: WorkspaceScope,
  room: Room,
  messageId: string,
  progress: MessageProgress,
): void {
  const message = findMessage(plane, room.id, messageId);
  // Recall has emptied the details, and writing progress would fill them again, so late updates
  // end here silently.
  if (!message || message.recalledAt !== null) return;
  plane.transaction(() => {
    plane.sql.run`UPDATE chat_messages SET details = ${JSON.stringify({ ...message.details, progress })}
      WHERE room_id = ${room.id} AND sequence = ${message.sequence}`;
    announceRoom(plane, scope, room, "GROUPCHAT_MESSAGE_PROGRESS_UPDATED", { messageId });
  });
}

/** Takes text and files back from everybody, and what it has asked for. Its place in the room stays. */
export function recallMessage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  messageId: string,
): void {
  plane.transaction(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    const message = findMessage(plane, room.id, messageId.toLowerCase());
    // System messages cannot be recalled and answer as if they did not exist.
    if (!message || message.senderType === "SYSTEM") throw messageNotFound();
    if (message.senderId !== caller.actorId && !isManager(own)) throw accessDenied();
    // A second recall succeeds without announcing anything or calling the observers again.
    if (message.recalledAt !== null) return;
    const { sequence } = message;
    // The ids must be read before saveFiles empties the list, and the uploads can only go once
    // this message no longer holds them.
    const fileIds = fileIdsOf(plane, room.id, sequence);
    plane.sql.run`UPDATE chat_messages SET content = '', search_text = '', details = '{}',
        recalled_at = ${plane.now()}
      WHERE room_id = ${room.id} AND sequence = ${sequence}`;
    // The sequence condition leaves a pin on another message alone.
    plane.sql.run`UPDATE chat_rooms SET pinned_sequence = NULL
      WHERE id = ${room.id} AND pinned_sequence = ${sequence}`;
    saveFiles(plane, room.id, sequence, []);
    deleteUnusedUploads(plane, fileIds);
    announceRoom(plane, caller, room, "GROUPCHAT_MESSAGE_RECALLED", { messageId: message.id, sequence });
    for (const observe of plane.services(recallObservers)) observe(caller, room, message.id);
  });
}

export function deleteMessages(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  messageIds: readonly string[],
): WorkMessageDeletionResult {
  return plane.transaction<WorkMessageDeletionResult>(() => {
    const { room, own } = requireParticipation(plane, caller, roomId);
    // Unknown ids drop out here, so three ids with one unknown give two messages and the whole
    // request fails before anything is hidden.
    const messages = messageIds.flatMap((id) => findMessage(plane, room.id, id) ?? []);
    if (messages.length !== messageIds.length) throw messageNotFound();
    for (const { sequence } of messages) {
      // Hiding a message twice is harmless, since the conflict is ignored.
      plane.sql.run`INSERT INTO chat_hidden_messages VALUES (${room.id}, ${caller.actorId}, ${sequence})
        ON CONFLICT DO NOTHING`;
    }
    // Raised once per request, not per message: from 4, hiding three messages gives 5, which is
    // also the version returned below.
    plane.sql.run`UPDATE chat_participants SET hidden_version = hidden_version + 1 WHERE id = ${own.id}`;
    const sequences = messages.map(({ sequence }) => sequence);
    announceRoom(plane, caller, room, "GROUPCHAT_MESSAGES_DELETED", { sequences }, caller.actorId);
    return { messageIds, sequences, messageVisibilityVersion: own.hiddenVersion + 1 };
  });
}

/**
 * Keeps one mark to 21 announcements at most: twenty senders and the reader.
 */
const MAX_NOTIFIED_SENDERS = 20;

/** The marks of all devices agree: an older one changes nothing. */
export function markRead(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  sequence: number,
): void {
  plane.transaction(() => {
    const { room, own } = requireReadable(plane, caller, roomId);
    // A mark cannot run ahead of the room: 50 in a room that has reached 42 counts as 42, so later
    // messages stay unread. Readers without a participant entry have no mark to move.
    const readSequence = Math.min(sequence, room.latestSequence);
    if (!own || readSequence <= own.readSequence) return;
    const { sql } = plane;
    sql.run`UPDATE chat_participants SET read_sequence = ${readSequence} WHERE id = ${own.id}`;
    // Only their senders see who has read messages; everybody else need not know.
    const senders = sql.all`SELECT DISTINCT sender_id FROM chat_messages
      WHERE room_id = ${room.id} AND sequence > ${own.readSequence} AND sequence <= ${readSequence}
        AND sender_type = 'MEMBER' AND sender_id <> ${caller.actorId} LIMIT ${MAX_NOTIFIED_SENDERS}`;
    // The reader is told as well, so that their other devices can follow. Moving from 10 to 15
    // concerns the senders of messages 11 to 15.
    for (const actorId of [caller.actorId, ...senders.map((row) => row["sender_id"] as string)]) {
      const payload = { readerId: caller.actorId, sequence: readSequence };
      announceRoom(plane, caller, room, "GROUPCHAT_READ_UPDATED", payload, actorId);
    }
  });
}

export function pinMessage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  messageId: string | undefined,
): void {
  plane.transaction(() => {
    const { room } = requireParticipation(plane, caller, roomId);
    const message = messageId === undefined ? undefined : findMessage(plane, room.id, messageId);
    // A recalled message cannot be pinned, which matches recallMessage taking the pin away.
    if (messageId !== undefined && (!message || message.recalledAt !== null)) throw messageNotFound();
    // A room has one pin, so a new one replaces the last, and null clears it.
    plane.sql.run`UPDATE chat_rooms SET pinned_sequence = ${message?.sequence ?? null} WHERE id = ${room.id}`;
    announceRoom(plane, caller, room, "GROUPCHAT_PINNED_MESSAGE_UPDATED", { messageId: message?.id ?? null });
  });
}
