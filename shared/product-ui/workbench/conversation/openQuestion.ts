import { isWorkbenchClarification } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import { isWorkbenchFollowupMessage } from "@corvane/client-sdk/workbench/messageIds.ts";
import type { HistorySnapshot } from "../../transcript/history/transcriptHistory.ts";

/** The agent's last question, unless a message has answered it. */
export function openQuestion({
  entries,
  hasMoreAfter,
}: Pick<HistorySnapshot, "entries" | "hasMoreAfter">): ToolEntry | undefined {
  const last = entries.findLast((entry) =>
    entry.kind === "tool"
      ? entry.toolCall.status !== "failed" && isWorkbenchClarification(entry.toolCall)
      : entry.kind === "user-message" && !isWorkbenchFollowupMessage(entry),
  );
  return last?.kind === "tool" && !hasMoreAfter ? last : undefined;
}
