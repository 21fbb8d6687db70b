import { isRevisionRequest } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import type { Conversation } from "./conversation.ts";

/**
 * What an agent was told, also before this task, and what it has found. The latest first: where there is too much to judge
 * its reply by, the oldest is missing. What was rejected must not count as said.
 */
export const evidenceIn = ({ messages }: Conversation): string =>
  messages
    .flatMap(({ role, text }) => (role === "assistant" || isRevisionRequest(text) ? [] : [text]))
    .toReversed()
    .join("\n\n");
