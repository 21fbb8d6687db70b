/*
 * Joins a stored session with the companion's record and a list of history entries to give the
 * conversation that a page shows. What a message was about is kept in the record's maps, apart
 * from the history, and is added here to each user message that has some. The caller picks the
 * entries, so a whole history and a single page go through the same path.
 */
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  CompanionHistoryEntry,
  DigitalCompanionConversation,
} from "../../../shared/digitalCompanion/types.ts";
import type { StoredDigitalCompanion } from "../record.ts";

/**
 * Session "s1" and sequence 4 give "s1:4". Other code searches these keys by the prefix "s1:", so
 * the id must stay first.
 */
export const messageKey = (sessionId: string, sequence: number): string => `${sessionId}:${sequence}`;

/** Adds what each of the user's messages was about on the home page. */
export const companionHomeMessageMetadata = (
  { messageReferences, messageReferenceGroups, messagePageActions }: StoredDigitalCompanion,
  sessionId: string,
  history: readonly CompanionHistoryEntry[],
): CompanionHistoryEntry[] =>
  history.map((entry) => {
    if (entry.kind !== "user-message") return entry;
    const key = messageKey(sessionId, entry.sequence);
    const context = present({
      todayReference: messageReferences[key],
      todayReferences: messageReferenceGroups[key],
      todayPageAction: messagePageActions[key],
    });
    return Object.keys(context).length > 0 ? { ...entry, ...context } : entry;
  });

export const conversationFromSession = (
  session: StoredWorkbenchSession,
  record: StoredDigitalCompanion,
  history: readonly CompanionHistoryEntry[],
): DigitalCompanionConversation => ({
  ...present({
    sessionId: session.id,
    state: session.state,
    queuedMessages: session.queuedMessages,
    model: session.model,
    mcpServerIds: session.mcpServerIds,
    reasoningEffort: session.reasoningEffort,
  }),
  history: companionHomeMessageMetadata(record, session.id, history),
});
