/*
 * Narrows the mention groups to a conversation's available participants and adds the assistant,
 * whether or not it takes part. Participants become "type:id" keys, against which each group's
 * values are checked; groups left empty stay in the result.
 */
import type { WorkbenchMentionGroup } from "./mentionTokens.ts";

const ASSISTANT_NAME = "Corvane";

interface Conversation {
  readonly participants: readonly { readonly type: string; readonly id: string }[];
  readonly unavailableParticipantIds?: readonly string[] | undefined;
}

/** Only those who take part in a conversation can be mentioned in it, and the assistant. */
export function conversationMentionGroups(
  assistant: { readonly id: string },
  { participants, unavailableParticipantIds = [] }: Conversation,
  groups: readonly WorkbenchMentionGroup[],
): WorkbenchMentionGroup[] {
  // Digital employees are mentioned as agents, so an employee e1 gets the key "AGENT:e1".
  const keys = new Set(
    participants
      .filter(({ id }) => !unavailableParticipantIds.includes(id))
      .map(({ type, id }) => `${type === "DIGITAL_EMPLOYEE" ? "AGENT" : type}:${id}`),
  );
  const value = { type: "AGENT", id: assistant.id, name: ASSISTANT_NAME } as const;
  const agents = groups.find(({ type }) => type === "AGENT");
  const narrowed = groups.map((group) => ({
    ...group,
    values: [
      ...(group === agents ? [value] : []),
      ...group.values.filter(({ type, id }) => keys.has(`${type}:${id}`)),
    ],
  }));
  // Without an agent group to lead, the assistant gets a group of its own at the end.
  return agents ? narrowed : [...narrowed, { type: "AGENT", label: ASSISTANT_NAME, values: [value] }];
}
