import type {
  GroupChatSendReceipt,
  ParticipantTarget,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import { mentionedWorkers } from "../mentions.ts";
import type { Participant, Room } from "../store.ts";

export type Trigger = GroupChatSendReceipt["agentTriggers"][number];

const ANSWERING_TYPES = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"];

const isAnswering = ({ type }: { readonly type: string }) => ANSWERING_TYPES.includes(type);

export interface Addressees {
  readonly triggers: readonly Trigger[];
  /** Nobody was asked by name, so the worker may find that there is nothing to answer. */
  readonly unasked: boolean;
}

const triggerOf = ({ id, type }: ParticipantTarget): Trigger => ({
  agentId: id,
  targetType: type,
  targetId: id,
});

/** Who is to answer a member's message. `repliesToMember`: it answers what a colleague has said. */
export function findAddressees(
  room: Room,
  participants: readonly Participant[],
  { mentions }: Pick<RoomMessage, "mentions">,
  repliesToMember: boolean,
): Addressees {
  const asked = mentionedWorkers(mentions).filter(isAnswering);
  if (room.kind === "DIRECT") {
    const others = participants.filter(isAnswering).map(({ type, targetId: id }) => ({ type, id }));
    return { triggers: others.map(triggerOf), unasked: false };
  }
  const { coordinator, invocationPolicy } = room;
  const isPresent =
    coordinator !== undefined && participants.some(({ targetId }) => targetId === coordinator.id);
  if (!isPresent || invocationPolicy === "EXPLICIT_MENTION")
    return { triggers: asked.map(triggerOf), unasked: false };
  if (asked.length > 0)
    return {
      triggers: (invocationPolicy === "COORDINATOR_ONLY" ? [coordinator] : asked).map(triggerOf),
      unasked: false,
    };
  // People who talk with each other are left alone.
  const isForPeople = mentions.length > 0 || repliesToMember;
  return isForPeople
    ? { triggers: [], unasked: false }
    : { triggers: [triggerOf(coordinator)], unasked: true };
}
