import { conversation } from "../../src/shared/testing/conversations.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

/** Every third step begins a new entry; the others let the last one grow, as a streamed answer does. */
const STEPS_PER_ENTRY = 3;

function entryAt(step: number, sequence: number): StructuredHistoryEntry {
  const grown = Math.min(step - (sequence - 1) * STEPS_PER_ENTRY, STEPS_PER_ENTRY - 1);
  const text = `第${sequence}句`.repeat(1 + ((sequence * 37) % 40)) + "…".repeat(grown);
  return { sequence, at: sequence, kind: sequence % 4 === 1 ? "user-message" : "agent-message", text };
}

/** A conversation after so many saves, so that whoever finds it can tell all that it must hold. */
export function conversationAt(id: string, step: number): StoredWorkbenchSession {
  const length = Math.floor(step / STEPS_PER_ENTRY) + 1;
  return conversation({
    id,
    title: String(step),
    // The clock steps back as it likes.
    updatedAt: (step * 7919) % 1000,
    history: Array.from({ length }, (_, index) => entryAt(step, index + 1)),
  });
}

export const stepOf = ({ title }: StoredWorkbenchSession): number => Number(title);

/** The record after the next save, with the same objects wherever nothing changes. */
export function nextConversation(session: StoredWorkbenchSession): StoredWorkbenchSession {
  const next = conversationAt(session.id, stepOf(session) + 1);
  return {
    ...next,
    history: [...session.history.slice(0, next.history.length - 1), ...next.history.slice(-1)],
  };
}
