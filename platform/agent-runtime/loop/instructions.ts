import { isDeepStrictEqual } from "node:util";
import { isRequest } from "../sessions/messages.ts";
import type { Turn } from "../sessions/turn.ts";
import { instructionsFor } from "../texts/system.ts";

/**
 * The system prompt, which stays as it was at the conversation's beginning. What has changed since, such as the
 * date, is told with the user's next message.
 */
export function giveInstructions(turn: Turn): void {
  const { session } = turn;
  const { conversation } = session;
  const last = conversation.messages.at(-1);
  const known = conversation.instructions;
  if (known && !(last && isRequest(last))) return;
  const topics = instructionsFor(turn);
  if (!isDeepStrictEqual(known?.topics, topics)) session.recordContext("instructions.given", { topics });
}
