import type { StructuredHistoryEntry } from "../../../workbench/history.ts";
import { buildTodayProfileConversationExcerpt } from "../../conversationExcerpt.ts";
import type { TodayBriefConversationMessage, TodayBriefConversationSource } from "../materials.ts";

const MAX_MESSAGES = 12;
const MAX_TEXT = 1200;

/** What the member and the agent said to each other; the steps between are no part of it. */
export function projectTodayBriefConversationHistory(
  entries: readonly StructuredHistoryEntry[],
): Pick<TodayBriefConversationSource, "excerpt" | "userExcerpt" | "messages"> {
  const { excerpt, userExcerpt } = buildTodayProfileConversationExcerpt(entries);
  const messages = entries.flatMap((entry): TodayBriefConversationMessage[] => {
    const isAnswer =
      entry.kind === "agent-message" && (entry.messagePhase ?? "final_answer") === "final_answer";
    if (entry.kind !== "user-message" && !isAnswer) return [];
    const text = entry.text.trim().slice(0, MAX_TEXT).toWellFormed();
    return text ? [{ role: isAnswer ? "assistant" : "user", text }] : [];
  });
  return {
    ...(excerpt && { excerpt }),
    ...(userExcerpt && { userExcerpt }),
    ...(messages.length > 0 && { messages: messages.slice(-MAX_MESSAGES) }),
  };
}
