import { MAX_ROOM_MESSAGE_LENGTH, type ParticipantType } from "@corvane/client-sdk/groupChats/records.ts";
import type { ShownParticipant } from "@corvane/client-sdk/groupChats/views.ts";
import { withMentionTokens } from "@corvane/client-sdk/messages/content.ts";
import { encodeGroupChatMentions } from "@corvane/client-sdk/messages/groupMentions.ts";
import {
  findMentionTokens,
  mentionToken,
  upgradeName,
  type WorkbenchMentionCandidate,
  type WorkbenchMentionGroup,
} from "@corvane/client-sdk/messages/mentionTokens.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { placeUserText, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import type { Translate } from "@corvane/localization";
import type { ChatDraft } from "../composer/drafts.ts";
import type { ChatMessage } from "../types.ts";

/** The editor knows no type for everybody, so they are a member of this name until the message goes. */
const EVERYBODY = "all";

export const withEverybodyMention = (content: string): string =>
  content.replaceAll(`(mention://member/${EVERYBODY})`, `(mention://${EVERYBODY}/${EVERYBODY})`);

/** Nobody else is meant where only one other member is there. */
function everybodyIn(
  participants: readonly ShownParticipant[],
  viewerId: string,
  t: Translate,
): WorkbenchMentionCandidate | undefined {
  const others = participants.filter(({ type, targetId }) => type === "MEMBER" && targetId !== viewerId);
  return others.length > 1
    ? { id: EVERYBODY, name: t("groupChat.mention.allMembers"), type: "MEMBER" }
    : undefined;
}

/** Names that were typed or pasted mention their bearers like those picked from the list. */
export function withTypedMentions(
  content: string,
  participants: readonly ShownParticipant[],
  viewerId: string,
  t: Translate,
): string {
  const others = participants.filter(({ targetId }) => targetId !== viewerId);
  const mentions = others.map(({ targetId: id, label: name }) => ({ id, name }));
  // Few write capitals in a chat, and nobody would answer.
  const named = withMentionTokens(encodeGroupChatMentions(content, others, { ignoresCase: true }), mentions);
  const everybody = everybodyIn(participants, viewerId, t);
  const encoded = everybody ? upgradeName(named, everybody, { ignoresCase: true }) : named;
  return encoded.length > MAX_ROOM_MESSAGE_LENGTH ? content : encoded;
}

/** What stands before a reply to an agent, which only hears what mentions it. */
function replyMention(message: ChatMessage | undefined, participants: readonly ShownParticipant[]): string {
  const agent =
    message?.senderType === "AGENT" &&
    participants.find(({ type, targetId }) => type !== "ORCHESTRATION" && targetId === message.senderId);
  if (!agent) return "";
  const type = agent.type === "SQUAD" ? "SQUAD" : "AGENT";
  return `${mentionToken({ id: agent.targetId, name: agent.label, type })} `;
}

interface Reply {
  readonly to: ChatMessage;
  /** What the same text was to answer until now. */
  readonly before: ChatMessage | undefined;
}

/** The text with the mention of the agent whose message it answers, unless it calls somebody already. */
export function addressReply(
  { text, userText = userTextOf({ text }) }: Pick<ChatDraft, "text" | "userText">,
  { to, before }: Reply,
  participants: readonly ShownParticipant[],
  viewerId: string,
  t: Translate,
): WrittenText {
  const placed = placeUserText({ text, userText });
  const earlier = replyMention(before, participants);
  const kept = text.startsWith(earlier) ? earlier.length : 0;
  const written = { text: text.slice(kept), userText: placed.userText.slice(kept) };
  if (findMentionTokens(withTypedMentions(written.text, participants, viewerId, t)).length > 0)
    return written;
  const mention = replyMention(to, participants);
  return { text: mention + written.text, userText: mention + written.userText };
}

const CATEGORIES = [
  "MEMBER",
  "DIGITAL_EMPLOYEE",
  "AGENT",
  "SQUAD",
  "ORCHESTRATION",
] as const satisfies ParticipantType[];

/** Who can be mentioned in a room: its participants, and first those who wrote last. */
export function roomMentionGroups(
  participants: readonly ShownParticipant[],
  messages: readonly ChatMessage[],
  viewerId: string,
  t: Translate,
): WorkbenchMentionGroup[] {
  const lastWritten = new Map(messages.map(({ senderId, sequence }) => [senderId, sequence]));
  const everybody = everybodyIn(participants, viewerId, t);
  const recency = ({ id }: WorkbenchMentionCandidate) => lastWritten.get(id) ?? 0;
  return CATEGORIES.flatMap((category) => {
    const isEmployee = category === "DIGITAL_EMPLOYEE";
    const type = isEmployee ? "AGENT" : category;
    const values = participants
      .filter((each) => each.type === category && each.targetId !== viewerId)
      .map(({ targetId: id, label: name }): WorkbenchMentionCandidate => ({
        id,
        name,
        type,
        ...(isEmployee && { category }),
      }))
      .toSorted((one, other) => recency(other) - recency(one));
    const all = category === "MEMBER" && everybody ? [...values, everybody] : values;
    const label = t(`actorPicker.type.${category}`);
    return all.length > 0 ? [{ label, type, ...(isEmployee && { category }), values: all }] : [];
  });
}
