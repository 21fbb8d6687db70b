/*
 * Boils a conversation history down to two bounded texts: what the user typed, and the same
 * followed by the agent's final answers. Both parts lose their beginning when they are too long.
 */
import { MENTION_TOKEN } from "../messages/mentionTokens.ts";
import { typedText, type StructuredHistoryEntry } from "../workbench/history.ts";

const MAX_USER_LENGTH = 2400;
const MAX_AGENT_LENGTH = 1800;

/** What was said last counts: it may take back what was said before. */
const cut = (lines: Iterable<string>, length: number) =>
  [...lines].join("\n").trim().slice(-length).toWellFormed();

export function buildTodayProfileConversationExcerpt(history: readonly StructuredHistoryEntry[]): {
  userExcerpt: string;
  excerpt: string;
} {
  const requests = history.map((entry) =>
    entry.kind === "user-message"
      ? typedText(entry).replace(MENTION_TOKEN, "@$1").replace(/\s+/g, " ").trim()
      : "",
  );
  // A message without a phase counts as a final answer.
  const answers = history.flatMap((entry) =>
    entry.kind === "agent-message" && (entry.messagePhase ?? "final_answer") === "final_answer"
      ? [entry.text]
      : [],
  );
  // The Set keeps one copy of a repeated request, at the place where it first came.
  const userExcerpt = cut(new Set(requests.filter(Boolean)), MAX_USER_LENGTH);
  const agentExcerpt = cut(answers, MAX_AGENT_LENGTH);
  // An empty part stays an empty string and is filtered out below, so no bare label remains.
  const lines = [userExcerpt && `user: ${userExcerpt}`, agentExcerpt && `assistant: ${agentExcerpt}`];
  return { userExcerpt, excerpt: lines.filter(Boolean).join("\n") };
}
