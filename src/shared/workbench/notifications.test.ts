import { expect, test } from "vitest";
import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  isWorkbenchChangeNotification,
  isWorkbenchHistoryDeltaNotification,
  projectWorkbenchHistoryDeltaNotification,
} from "./notifications.ts";

const address = { workspaceId: "w1", sessionId: "s1" };
const tool = (fields: object = {}): ToolEntry => ({
  sequence: 1,
  at: 0,
  kind: "tool",
  toolCall: { id: "t", title: "", kind: "read", status: "pending", ...fields },
});
const message = (kind: string, fields: object = {}) => ({ sequence: 2, at: 0.5, kind, text: "", ...fields });
const nested = (depth: number, value: unknown): unknown => (depth === 0 ? value : [nested(depth - 1, value)]);
const attachment = { id: "a", name: "a.txt", mediaType: "text/plain", size: 0 };

test.each<[boolean, object]>([
  [true, { areas: ["session", "history", "outputs", "ui"] }],
  [false, { areas: ["session", "history", "outputs", "ui", "permissions"] }],
  [false, { areas: ["ui", "ui"] }],
  [false, { areas: [] }],
  [false, { sessionState: null }],
  [false, { ownerScope: { tenantId: "t", workspaceId: "w2", actorId: "a" } }],
  [
    false,
    { memoryConsolidation: { sourceSequence: 1, status: "succeeded", reasonCode: "MODEL_NOT_CONFIGURED" } },
  ],
])("a change is valid (%s) with %j", (isValid, fields) => {
  expect(isWorkbenchChangeNotification({ ...address, areas: ["ui"], ...fields })).toBe(isValid);
});

test.each<[boolean, object]>([
  [true, message("agent-message", { text: "x".repeat(70_000) })],
  [false, message("agent-message", { text: "x".repeat(70_001) })],
  [false, message("agent-message", { attachments: [{ ...attachment, sourcePath: "a.txt" }] })],
  [false, message("thought", { attachments: [attachment] })],
  [true, message("user-message", { clarificationContext: tool(), attachments: [attachment] })],
  [false, message("user-message", { clarificationContext: tool(), sequence: 1 })],
  [false, message("status")],
  [true, tool({ input: nested(9, []) })],
  [false, tool({ input: nested(9, [1]) })],
  [false, tool({ name: "1st" })],
])("a delta is valid (%s) in case %#", (isValid, entry) => {
  expect(isWorkbenchHistoryDeltaNotification({ ...address, historyRevision: 1, entry })).toBe(isValid);
});

test("only the oversized part of a tool call is trimmed, also inside an answer", () => {
  const large = tool({ input: { a: 1 }, output: "x".repeat(8001) });
  const project = (entry: Parameters<typeof projectWorkbenchHistoryDeltaNotification>[0]["entry"]) =>
    projectWorkbenchHistoryDeltaNotification({ ...address, historyRevision: 1, entry });
  expect(project(tool())).not.toHaveProperty("requiresHistoryRefresh");
  const answer = project({ sequence: 2, at: 0, kind: "user-message", text: "", clarificationContext: large });
  expect(answer).toMatchObject({
    requiresHistoryRefresh: true,
    entry: { clarificationContext: { toolCall: { input: { a: 1 } } } },
  });
  expect([answer, project(large)].map(isWorkbenchHistoryDeltaNotification)).toEqual([true, true]);
});
