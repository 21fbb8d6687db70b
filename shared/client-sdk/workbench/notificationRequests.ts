import { isSameId } from "../validation/values.ts";
import type { StructuredHistoryEntry } from "./history.ts";

/** Holds none of the conversation's text, which must go when the conversation is deleted. */
export interface WorkbenchNotificationRequest {
  readonly sessionId: string;
  readonly sourceSequence: number;
  readonly workerId: string;
  readonly locale?: string | undefined;
}

/** A worker that gave no answer after the message has nothing to announce. */
export function workbenchNotificationRequest(
  sessionId: string,
  sourceSequence: number,
  workerId: string,
  history: readonly StructuredHistoryEntry[],
  locale: string | undefined,
): WorkbenchNotificationRequest | undefined {
  const answer = history.findLast(
    (entry) =>
      entry.kind === "agent-message" &&
      entry.messagePhase === "final_answer" &&
      isSameId(entry.actor?.id, workerId),
  );
  return answer && answer.sequence > sourceSequence
    ? { sessionId, sourceSequence, workerId, locale }
    : undefined;
}
