/*
 * Translates between the names that people type and protocol mentions, in both directions. For
 * encoding, whatever must stay is first swapped for numbered placeholders, then each name found is
 * swapped for one too, and a last pass puts all the pieces back. For display, ids are looked up
 * among the participants, and the search text is built on that display form.
 */
import { calledName, UNCALLING } from "../text/wordEdges.ts";
import { MENTION_TOKEN } from "./mentionTokens.ts";
import { PARTICIPANT_TYPES, type ParticipantType, type RoomMention } from "../groupChats/records.ts";
import { isSameId } from "../validation/values.ts";

/**
 * The control plane recognises "@member:<id>"; people read and write "@Name". The order of the participants
 * decides between equal names.
 */

export interface MentionableParticipant {
  readonly label: string;
  readonly type: ParticipantType;
  readonly targetId: string;
}

/**
 * The global flag makes test and exec carry lastIndex from one call to the next on this shared
 * object, while replace starts from the beginning.
 */
export const PROTOCOL_MENTION = new RegExp(`@(${PARTICIPANT_TYPES.join("|")}):([0-9a-f-]{36})`, "gi");

/** By name, or with everybody in the room. */
export const mentionsMember = (
  mentions: readonly Pick<RoomMention, "id" | "type">[],
  actorId: string,
): boolean => mentions.some(({ id, type }) => type === "ALL" || isSameId(id, actorId));

/**
 * Lower-cased as a whole, so that an id written in capitals in a text still finds its participant.
 */
const keyOf = (type: string, id: string) => `${type}:${id}`.toLowerCase();

/**
 * The alternatives bring capture groups of their own, but the callback uses the whole match alone.
 */
const KEPT = new RegExp(`${MENTION_TOKEN.source}|${PROTOCOL_MENTION.source}|${UNCALLING}`, "gi");

/**
 * Mentions, code and addresses stay as they are, whatever the participants are called. With `ignoresCase`, "@maya" is
 * Maya, too, unless somebody else is called that.
 */
export function encodeGroupChatMentions(
  value: string,
  participants: readonly MentionableParticipant[],
  { ignoresCase = false } = {},
): string {
  const bearers = new Map<string, number>();
  for (const { label } of participants)
    bearers.set(label.toLowerCase(), (bearers.get(label.toLowerCase()) ?? 0) + 1);
  // A name that several participants bear, letter case aside, is matched exactly even with
  // `ignoresCase`, since a loose match could not tell them apart.
  const flagsFor = (label: string) => (ignoresCase && bearers.get(label.toLowerCase()) === 1 ? "giu" : "gu");
  const byLength = participants
    .filter(({ label }) => label !== "")
    .toSorted((one, other) => other.label.length - one.label.length);
  const encoded: string[] = [];
  // push returns the new length, so the first piece gets index 0. Null characters are removed from
  // the input beforehand, so what a person wrote cannot pass for a placeholder.
  const mark = (mention: string) => `\u{0}${encoded.push(mention) - 1}\u{0}`;
  const marked = byLength.reduce(
    (text, { label, type, targetId }) =>
      text.replace(new RegExp(calledName(label), flagsFor(label)), () =>
        mark(`@${type.toLowerCase()}:${targetId}`),
      ),
    value.replaceAll("\u{0}", "").replace(KEPT, mark),
  );
  // oxlint-disable-next-line no-control-regex
  return marked.replace(/\u{0}(\d+)\u{0}/gu, (_mark, index: string) => encoded[Number(index)] ?? "");
}

export function displayGroupChatMessageContent(
  value: string,
  participants: readonly MentionableParticipant[],
): string {
  const labels = new Map(participants.map(({ type, targetId, label }) => [keyOf(type, targetId), label]));
  return value.replace(
    PROTOCOL_MENTION,
    (_mention, type: string, id: string) => `@${labels.get(keyOf(type, id)) ?? id.slice(0, 8)}`,
  );
}

interface SearchedMessage {
  readonly senderType: string;
  readonly senderId: string;
  readonly content: string;
  readonly sequence: number;
}

export function groupChatMessageSearchText(
  { senderType, senderId, content, sequence }: SearchedMessage,
  participants: readonly MentionableParticipant[],
): string {
  // Somebody who is not among the participants is shown by the first eight characters of the id.
  const sender = participants.find(({ type, targetId }) => type === senderType && targetId === senderId);
  const name = senderType === "SYSTEM" ? "系统" : (sender?.label ?? senderId.slice(0, 8));
  const shown = displayGroupChatMessageContent(content, participants);
  return `${name} ${shown} ${sequence}`.toLocaleLowerCase("zh-CN");
}
