import { expect, test } from "vitest";
import { breakdown, compaction, usage } from "../testing/compaction.ts";
import { parseStructuredHistoryEntry } from "./historyEntries.ts";

const uuid = "0198a1b2-0000-7000-8000-000000000001";
const frame = { sequence: 7, at: 1.5 };
const event = {
  eventId: "e1",
  sequence: 1,
  occurredAt: "2026-01-02T03:04:05Z",
  sessionId: "r1",
  mode: "GRAPH",
  type: "node",
  payload: { list: [1, null], password: "k9Qx2mZ7" },
};
const call = { id: "c1", title: "Run", kind: "execute", status: "completed" };
const question = { sequence: 6, at: 1, kind: "tool", toolCall: call };
const file = { id: uuid, mediaType: "Image/svg+xml", name: "a.svg", size: 1 };
const message = { kind: "user-message", text: "" };

/** What is stored of an entry, where that is less or other than what was given. */
test.each<[given: object, stored?: object]>([
  [
    { kind: "status", message: "Bearer k9Qx2mZ7" },
    { kind: "status", message: "Bearer [已脱敏]" },
  ],
  [{ kind: "error", message: "", code: "cloud_runtime" }],
  [{ kind: "user-stopped", elapsedMillis: 0 }],
  [
    { kind: "thought", text: "t", messagePhase: "x", attachments: 1 },
    { kind: "thought", text: "t" },
  ],
  [
    { kind: "agent-message", messagePhase: "final_answer", text: "Done\n\nCORVANE_RESULT: SUCCEEDED\nmore" },
    { kind: "agent-message", messagePhase: "final_answer", text: "Done" },
  ],
  [{ ...message, clarificationContext: question }],
  [{ ...message, clarificationContext: { ...question, sequence: 7 } }, message],
  [{ ...message, clarificationContext: { kind: "status" } }, message],
  [
    {
      ...message,
      attachments: [{ ...file, path: "out\\a.svg", sourcePath: "../a.svg", sourceSha256: "AB" }],
    },
    { ...message, attachments: [{ ...file, path: "out/a.svg" }] },
  ],
  [{ kind: "activity", activity: { id: "a", phase: "planning", status: "stopped", endReason: "steered" } }],
  [
    { kind: "plan", entries: [], fallback: false },
    { kind: "plan", entries: [] },
  ],
  [{ kind: "compaction", compaction }],
  [
    { kind: "runtime", event },
    { kind: "runtime", event: { ...event, payload: { list: [1, null], password: "[已脱敏]" } } },
  ],
  [
    { kind: "tool", toolCall: { ...call, executionAttemptId: uuid.toUpperCase(), awaitingUserInput: false } },
    { kind: "tool", toolCall: { ...call, executionAttemptId: uuid } },
  ],
  [
    {
      kind: "tool",
      toolCall: { ...call, input: { apiKey: "k9Qx2mZ7", url: "/?token=k9Qx2mZ7&n=1" }, squadRouting: {} },
    },
    { kind: "tool", toolCall: { ...call, input: { apiKey: "[已脱敏]", url: "/?token=[已脱敏]&n=1" } } },
  ],
  [{ kind: "legacy-log", lineCount: 1 }],
  [
    { kind: "status", message: "", actor: { id: "", name: " 小明 ", type: "AGENT" } },
    { kind: "status", message: "", actor: { id: "", name: "小明", type: "AGENT" } },
  ],
])("%j is stored", (given, stored = given) => {
  const entry = parseStructuredHistoryEntry({ ...frame, ...given });
  expect(entry).toStrictEqual({ ...frame, ...stored });
  expect(parseStructuredHistoryEntry(entry)).toStrictEqual(entry);
});

test.each([
  { kind: "other" },
  { kind: "status", message: 1 },
  { kind: "status", message: "", sequence: 1.5 },
  { kind: "error", message: "", code: "timeout" },
  { kind: "legacy-log", lineCount: 0 },
  { kind: "agent-message", text: "", messagePhase: "draft" },
  { kind: "plan", entries: {} },
  { kind: "compaction", compaction: { ...compaction, beforeUsage: undefined } },
  { kind: "compaction", compaction: { ...compaction, afterUsage: { ...usage, remainingTokens: 1 } } },
  {
    kind: "compaction",
    compaction: { ...compaction, afterUsage: { ...usage, usedTokens: 9, remainingTokens: 991, breakdown } },
  },
  { kind: "runtime", event: { ...event, occurredAt: "soon" } },
  { kind: "runtime", event: { ...event, payload: [] } },
  { kind: "tool", toolCall: { ...call, name: "1st" } },
  { kind: "tool", toolCall: { ...call, content: [1] } },
  { ...message, clarificationContext: { ...question, toolCall: {} } },
  { ...message, attachments: [file, file] },
  ...["..", "a/b", "a\nb"].map((name) => ({ ...message, attachments: [{ ...file, name }] })),
  ...["/a", "c:/a", "a/../b", ""].map((path) => ({ ...message, attachments: [{ ...file, path }] })),
  { ...message, attachments: [{ ...file, relativePath: "b.svg" }] },
])("%j is refused", (given) => {
  expect(() => parseStructuredHistoryEntry({ ...frame, ...given })).toThrow(
    "WORKBENCH_SESSION_STORE_INVALID",
  );
});
