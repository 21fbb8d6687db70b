/*
 * Checks with a table of sessions which text workbenchHomePreview picks and how it is shortened.
 * Each row lays its fields over a session whose prompt is "begin" and whose history is empty.
 */
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { workbenchHomePreview } from "./homeConversation.ts";

/**
 * The times are small numbers because just their order counts: at 5 and 5 the waiting message
 * wins, at 6 against 5 the sent one does.
 */
const sent = (text: string, at: number) => ({ kind: "user-message", text, at });
const queued = (prompt: string, createdAt: number) => ({ prompt, createdAt });

test.each([
  ["the first prompt", {}, "begin"],
  [
    "the latest message",
    { history: [sent("one", 1), sent("two", 2), { kind: "agent-message", text: "ok" }] },
    "two",
  ],
  ["a message that waits", { history: [sent("one", 5)], queuedMessages: [queued("later", 5)] }, "later"],
  ["one that waits, before any was sent", { queuedMessages: [queued("a", 1), queued("b", 2)] }, "b"],
  [
    "a message sent after the last that waits",
    { history: [sent("one", 6)], queuedMessages: [queued("a", 5)] },
    "one",
  ],
  ["nothing of a message with files only", { history: [sent(" \n", 1)] }, undefined],
  ["one line, with names", { prompt: "Ask\n\n[@Ann](mention://member/1)  to  come" }, "Ask @Ann to come"],
])("a conversation's preview is %s", (_name, session, preview) => {
  const stored = { prompt: "begin", history: [], ...session } as unknown as StoredWorkbenchSession;
  expect(workbenchHomePreview(stored)).toBe(preview);
});
