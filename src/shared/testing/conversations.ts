/*
 * Builds stored conversations and their messages for tests, with times and senders derived from
 * the sequence number so that results are repeatable.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

/** A message at this place of a conversation: every fifth is the user's. */
export const message = (sequence: number, text = `第${sequence}句`): StructuredHistoryEntry => ({
  sequence,
  at: 1000 + sequence,
  kind: sequence % 5 === 1 ? "user-message" : "agent-message",
  text,
});

/**
 * Both ends are included: 3 to 5 gives three messages. A `to` below `from` gives an empty list.
 */
export const messages = (from: number, to: number): StructuredHistoryEntry[] =>
  Array.from({ length: to - from + 1 }, (_, index) => message(from + index));

/**
 * Given fields replace the defaults. The history starts empty, so a test that needs messages
 * passes them in.
 */
export const conversation = (fields: Partial<StoredWorkbenchSession> = {}): StoredWorkbenchSession => ({
  schemaVersion: 2,
  protocolSource: "acp",
  id: "s1",
  mcpServerIds: [],
  executionLocation: "local",
  workspaceId: "w1",
  directory: "/work",
  directoryBookmark: "",
  directoryBinding: "project",
  prompt: "整理周报",
  approvalPolicy: "on-request",
  state: "running",
  createdAt: 1,
  updatedAt: 2,
  history: [],
  ...fields,
});
