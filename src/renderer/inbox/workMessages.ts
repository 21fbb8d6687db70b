/*
 * Turns realtime events into notifications about chat messages, in one of two ways. A worker's
 * answer brings its title and text along, so a single call gives the finished notification. A
 * group message event yields only a reference of ids; once the room's data is there, the reference
 * is looked up in it to get the title and text. Both ways return undefined for whatever is not to
 * be announced, and nothing is remembered between calls.
 */
import type { RoomMention } from "@corvane/client-sdk/groupChats/records.ts";
import { withMentionTokens } from "@corvane/client-sdk/messages/content.ts";
import { mentionsMember } from "@corvane/client-sdk/messages/groupMentions.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { messageTextKind, type TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { isSameId, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";

export interface GroupMessageReference {
  readonly eventId: string;
  readonly messageId: string;
  readonly roomId: string;
}

export interface WorkMessageNotification extends GroupMessageReference {
  readonly channel: "GROUP" | "DIRECT";
  readonly title: string;
  readonly body: string;
  readonly textKind: TextKind;
  /** It names the user or everybody in the room. */
  readonly isMention: boolean;
}

/** A worker's answer that the server addresses to the user, with its text, so that no room has to be loaded. */
export function workMessageNotificationFromEvent(
  event: EventEnvelopeV1,
  actorId: string,
  workspaceId: string,
): WorkMessageNotification | undefined {
  const { eventId, eventType, targetUserId } = event;
  if (eventType !== "WORK_MESSAGE_NOTIFICATION" || !isSameId(targetUserId, actorId)) return undefined;
  if (!isSameId(payloadString(event, "workspaceId"), workspaceId)) return undefined;
  // Title and text may be missing and are then empty. The ids and the channel get no default,
  // because the check below has to reject an event without them.
  const [messageId, roomId, channel, title = "", body = ""] = [
    "messageId",
    "roomId",
    "channel",
    "title",
    "body",
  ].map((key) => payloadString(event, key));
  // Direct answers are shown as markdown, those to a group literally.
  return isUuid(messageId) && isUuid(roomId) && (channel === "GROUP" || channel === "DIRECT")
    ? {
        eventId,
        messageId,
        roomId,
        channel,
        title,
        body,
        textKind: channel === "DIRECT" ? "markdown" : "literal",
        isMention: false,
      }
    : undefined;
}

interface GroupMessage {
  readonly id: string;
  readonly sequence?: number | undefined;
  /**
   * Any value but undefined counts as recalled, even null.
   */
  readonly recalledAt?: unknown;
  readonly senderId?: string | undefined;
  readonly senderType?: string | undefined;
  readonly textKind?: TextKind | undefined;
  readonly content: string;
  readonly mentions: readonly Pick<RoomMention, "id" | "type" | "name">[];
  /** Present on the message that announces new members. */
  readonly invitation?:
    | { readonly inviterName: string; readonly invitedMemberIds: readonly string[] }
    | undefined;
}

interface GroupRoom {
  readonly id: string;
  readonly kind: string;
  readonly title: string;
  readonly muted?: boolean | undefined;
  /** How far the user has read, here or at another computer. */
  readonly readSequence?: number | undefined;
}

/** What is read of a loaded room. */
export interface GroupChatView {
  readonly messages: readonly GroupMessage[];
  readonly activeRoom?: GroupRoom | undefined;
  readonly rooms: readonly GroupRoom[];
}

export function desktopGroupMessageEventReference(
  event: EventEnvelopeV1,
  workspaceId: string,
  sessionStartedAt: number,
): GroupMessageReference | undefined {
  const { aggregateType, aggregateId: roomId, eventType, eventId, occurredAt } = event;
  // The event type is compared in any letter case, the aggregate type exactly as written.
  if (aggregateType !== "group_chat" || eventType.toUpperCase() !== "GROUPCHAT_MESSAGE_ADDED")
    return undefined;
  const messageId = payloadString(event, "messageId");
  // Only what happened strictly after the start of the session is news. An unreadable time parses
  // to NaN, for which the comparison is false, so such an event is dropped too.
  const isNews =
    isSameId(payloadString(event, "workspaceId"), workspaceId) && Date.parse(occurredAt) > sessionStartedAt;
  return isNews && isUuid(roomId) && isUuid(messageId) ? { eventId, messageId, roomId } : undefined;
}

export function groupChatInvitationNotificationBody(
  { invitation }: GroupMessage,
  actorId: string,
  locale: Locale,
): string | undefined {
  // Covers two cases: a message that carries no invitation, and one that invites only others.
  // Being one of several invited members is enough.
  if (!invitation?.invitedMemberIds.some((id) => isSameId(id, actorId))) return undefined;
  return createTranslator(locale)("groupInvitation.invitedYou", { name: invitation.inviterName });
}

export function desktopWorkMessageFromGroupData(
  reference: GroupMessageReference,
  { messages, activeRoom, rooms }: GroupChatView,
  actorId: string,
  locale: Locale,
) {
  const message = messages.find(({ id }) => isSameId(id, reference.messageId));
  // The active room comes first, so its muted flag and read position win over those of the same
  // room in the list.
  const room = [activeRoom, ...rooms].find((each) => isSameId(each?.id, reference.roomId));
  // The user's own messages are dropped here, as are those of a muted room and those that the
  // loaded data doesn't contain.
  if (!message || !room || room.muted === true || isSameId(message.senderId, actorId)) return undefined;
  // A message without a sequence counts as unread, however far the user has read. Otherwise the
  // read position decides: with a readSequence of 7, message 7 is dropped and message 8 announced.
  // A room without a read position counts as read up to 0.
  const { sequence = Infinity, recalledAt } = message;
  if (recalledAt !== undefined || sequence <= (room.readSequence ?? 0)) return undefined;
  // An invitation of this user replaces the message's own content; for everybody else in the room
  // the content stands, with its mentions worked in.
  const body =
    groupChatInvitationNotificationBody(message, actorId, locale) ??
    withMentionTokens(message.content, message.mentions);
  return {
    ...reference,
    channel: "GROUP",
    roomKind: room.kind,
    title: room.title,
    body,
    textKind: messageTextKind(message),
    isMention: mentionsMember(message.mentions, actorId),
  } as const;
}
