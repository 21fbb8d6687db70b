/*
 * Finds whom a message text mentions and which of them are workers. Mentions in two notations are
 * read from the text, or from the inner content if it is an announcement, and matched against the
 * room's participants. The result carries looked-up names, not those in the text, and
 * mentionedWorkers narrows it to worker targets.
 */
import type { ParticipantTarget, RoomMention } from "@corvane/client-sdk/groupChats/records.ts";
import { PROTOCOL_MENTION } from "@corvane/client-sdk/messages/groupMentions.ts";
import { parseGroupChatAnnouncement } from "@corvane/client-sdk/messages/markers.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { Appearances } from "./actors.ts";
import type { Participant, Room } from "./store.ts";

function* mentionedTargets(content: string): Generator<readonly [type: string, id: string]> {
  // One notation is read completely before the other, so results need not follow the order of the
  // text.
  for (const [, type = "", id = ""] of content.matchAll(PROTOCOL_MENTION)) yield [type, id];
  for (const [, , type = "", id = ""] of content.matchAll(MENTION_TOKEN)) yield [type, id];
}

const isWorker = (type: string) => type === "AGENT" || type === "DIGITAL_EMPLOYEE";

/** Only participants can be mentioned, whatever names the text gives them. */
export function findMentions(
  content: string,
  room: Room,
  participants: readonly Participant[],
  appearance: Appearances,
): RoomMention[] {
  const mentions = new Map<string, RoomMention>();
  const everybody: RoomMention = { id: room.id, type: "ALL", name: "" };
  const announcement = parseGroupChatAnnouncement(content);
  if (announcement?.mentionAll) mentions.set("ALL", everybody);
  for (const [givenType, givenId] of mentionedTargets(announcement?.content ?? content)) {
    const [type, id] = [givenType.toUpperCase(), givenId.toLowerCase()];
    if (type === "ALL") {
      mentions.set("ALL", everybody);
      continue;
    }
    // The two worker types match each other: AGENT with id ab finds a DIGITAL_EMPLOYEE ab, and the
    // mention keeps the participant's type.
    const target = participants.find(
      (each) => each.targetId === id && (each.type === type || (isWorker(type) && isWorker(each.type))),
    );
    if (!target) continue;
    const { name, avatarObjectId } = appearance(target.type, id, target.name);
    // Keyed by id, so a repeated mention yields one entry.
    mentions.set(id, { id, type: target.type, name, ...(avatarObjectId && { avatarObjectId }) });
  }
  return [...mentions.values()];
}

export const mentionedWorkers = (mentions: readonly RoomMention[]): ParticipantTarget[] =>
  mentions.flatMap(({ id, type }) => (type === "ALL" || type === "MEMBER" ? [] : { id, type }));
