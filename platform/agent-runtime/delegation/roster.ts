import { MENTION_TOKEN, withoutMentionTokens } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { listedText } from "@corvane/client-sdk/text/shorten.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { calledCommand } from "@corvane/client-sdk/text/wordEdges.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { takeEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import type { AcpAgentDelegate } from "@corvane/client-sdk/workbench/delegates.ts";
import type { Prompt } from "../sessions/prompt.ts";
import type { Turn } from "../sessions/turn.ts";

/** Requests a recorded execution instead of a sub-agent. */
export const FORMAL_COMMAND = new RegExp(String.raw`\s?${calledCommand("formal")}`, "u");

/** The user's message as a task: without the mention that addresses it, and with names in place of links. */
export function taskFrom({ text, displayText = text }: Prompt, { id }: AcpAgentDelegate): string {
  const message = trimText(takeEarlierMessages(displayText).text.replace(FORMAL_COMMAND, ""));
  const isFirst = (offset: number) => message.slice(0, offset).trim() === "";
  const task = withoutMentionTokens(message, (name, _type, target, offset) =>
    isFirst(offset) && isSameId(target, id) ? "" : `@${name}`,
  );
  return task || message.replace(MENTION_TOKEN, "@$1") || message;
}

/** A sub-agent's instructions about its own role. */
export function describeRole(delegate: AcpAgentDelegate): string {
  const { name, squadRouting, participantType, roleTitle, responsibilities, instructions } = delegate;
  const self = participantType === "SQUAD" ? squadRouting?.leaderName : name;
  return [
    `In this conversation you are ${self}${roleTitle ? `, ${roleTitle}` : ""}, and you answer under that name.`,
    responsibilities && `Your responsibilities:\n${responsibilities}`,
    instructions,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function describeDelegate(
  { id, name, roleTitle, responsibilities, description }: AcpAgentDelegate,
  _: number,
  roster: readonly AcpAgentDelegate[],
): string {
  const profile = [roleTitle, responsibilities || description].filter(Boolean).join("; ");
  return `- ${name} (agentId ${id})${profile && `: ${listedText(profile, roster)}`}`;
}

/** Whom the agent may pass work on to. */
export function describeRoster({ roster, session }: Turn): string | undefined {
  if (roster.length === 0) return undefined;
  const heading = session.role
    ? "Your team. Dispatch work that is theirs, then check their results and answer yourself:"
    : "These take part in the conversation. Give each one whom the user addresses their share with agent_run, also when the user only follows up on their work. The user sees their answers: don't repeat them.";
  return [heading, ...roster.map(describeDelegate)].join("\n");
}
