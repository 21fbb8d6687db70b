import { MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { ReplyDraft } from "../replies.ts";
import type { MessageExecutionBinding } from "./binding.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";

type History = readonly StructuredHistoryEntry[];

/** By the one who leads those that were asked. */
export const isLeaders = (entry: StructuredHistoryEntry): boolean =>
  (entry.kind === "agent-message" || entry.kind === "thought") && !entry.actor;

/** What was asked, and by what a reply can be judged, the latest first. */
function materialOf(history: History) {
  const query = history.flatMap((entry) => (entry.kind === "user-message" ? entry.text : []));
  const evidence = history.flatMap((entry) => {
    if (entry.kind === "tool") return entry.toolCall.content ?? [];
    return entry.kind === "agent-message" && entry.actor ? `${entry.actor.name}:\n${entry.text}` : [];
  });
  const joined = (texts: readonly string[]) => texts.join("\n\n").slice(0, MAX_AGENT_PROMPT_LENGTH);
  return { query: joined(query), evidence: joined(evidence.toReversed()) };
}

/**
 * A digital employee's own replies have passed its checks. What others say in its name has to pass them, too, or else
 * nobody reads it.
 */
export async function withoutRejected(
  { transport, report }: Pick<RoomWorkbenchSetup, "transport" | "report">,
  { owner, employeeIds = [] }: Pick<MessageExecutionBinding, "owner" | "employeeIds">,
  drafts: readonly ReplyDraft[],
  history: History,
): Promise<readonly ReplyDraft[]> {
  async function isRejected({ agentId, content, closing, isByOther }: ReplyDraft) {
    if (!employeeIds.includes(agentId) || (!isByOther && closing === undefined)) return false;
    const answer = [isByOther ? content : "", closing].filter(Boolean).join("\n\n");
    const reply = { ...materialOf(history), answer, purpose: "MESSAGE_DELIVERY" } as const;
    try {
      return !(await retryBackgroundRead(() => transport.passes(owner, agentId, reply)));
    } catch (failure) {
      if (isNetworkConnectionFailure(failure)) throw failure;
      report("MESSAGE_WORKBENCH_REPLY_UNCHECKED", failure);
      return true;
    }
  }
  const rejected = await Promise.all(drafts.map(isRejected));
  if (!rejected.includes(true)) return drafts;
  return drafts.flatMap((draft, index) => {
    if (!rejected[index]) return draft;
    return draft.isByOther ? [] : { ...draft, closing: undefined };
  });
}
