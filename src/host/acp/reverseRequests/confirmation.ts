import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { workbenchPromptWithoutExecutableMentions } from "@corvane/client-sdk/workbench/mentions.ts";
import type { AcpSession } from "../state.ts";
import { askPermission } from "./permissions.ts";
import type { ToolCall } from "./request.ts";
import { isUnattended } from "./usersOwn.ts";

/** The agent's call, which the question belongs to. */
function callOf(
  session: AcpSession,
  tool: string,
  input: ValueRecord,
  isTool: (name: string | undefined) => boolean,
): AcpToolCall {
  const calls = [...session.toolCalls.values()].filter(({ name }) => isTool(name));
  const own = { id: randomUUID(), title: tool, name: tool, kind: "other", status: "pending", input } as const;
  return calls.find((call) => isDeepStrictEqual(call.input, input)) ?? calls.at(-1) ?? own;
}

/** A message without the agents that it starts by addressing. */
function addressed(message: string): string {
  const text = workbenchPromptWithoutExecutableMentions(message);
  return message.trimEnd().endsWith(text) ? text : message;
}

/**
 * Asks with a card in the conversation, wherever the member has it open, and on the phone whose message has led to it.
 * Undefined where nobody can answer.
 */
export function confirmIn(
  call: ToolCall,
  tool: string,
  input: ValueRecord,
  isTool = (name: string | undefined): boolean => name === tool,
): ConfirmAction | undefined {
  if (isUnattended(call)) return undefined;
  const { session, turn, signal } = call;
  const toolCall = callOf(session, tool, input, isTool);
  return async (card, { isOrderedIn } = {}) => {
    if (isOrderedIn && turn.typed.some(({ text, at }) => isOrderedIn(addressed(text), at))) return "allowed";
    const requested = { requestId: `host:${randomUUID()}`, toolCall, card };
    const answer = await askPermission(session, requested, signal, true);
    signal.throwIfAborted();
    return session.turn === turn ? answer : "denied";
  };
}
