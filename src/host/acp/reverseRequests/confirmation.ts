import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { isSaidIn } from "@corvane/client-sdk/text/ownWords.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import type { AcpSession } from "../state.ts";
import { askPermission } from "./permissions.ts";
import type { ToolCall } from "./request.ts";
import { isUnattended, readersOf } from "./usersOwn.ts";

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

/** Asks with a card in the conversation, wherever the member has it open. Undefined where nobody can click. */
export function confirmIn(
  call: ToolCall,
  tool: string,
  input: ValueRecord,
  isTool = (name: string | undefined): boolean => name === tool,
): ConfirmAction | undefined {
  if (isUnattended(call)) return undefined;
  const { session, turn, signal } = call;
  const toolCall = callOf(session, tool, input, isTool);
  const hasTyped = (text: string) => isSaidIn(text, turn.context.userText);
  return async (card, texts) => {
    // On a phone the user gives the order and reads the answer; there is no card.
    const isWanted = texts && (readersOf(call) === "phone" || (texts.length > 0 && texts.every(hasTyped)));
    if (isWanted) return "allowed";
    const requested = { requestId: `host:${randomUUID()}`, toolCall, card };
    const answer = await askPermission(session, requested, signal, true);
    signal.throwIfAborted();
    return session.turn === turn ? answer : "denied";
  };
}
