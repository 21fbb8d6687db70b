import { expect, test } from "vitest";
import { readEmployeeReplyEvaluation } from "../agents/replyEvaluation.ts";
import {
  executionMessagesFromRealtimePayload,
  readApprovalRequestMessage,
  readDocumentRuntimeProgress,
  readHumanResolution,
} from "./messageReaders.ts";
import type { ExecutionMessage, ExecutionMessageKind } from "./records.ts";
import {
  displayedExecutionMessages,
  mergeConsecutiveExecutionMessages,
  stripTrailingFooterLines,
} from "./transcript.ts";

const occurredAt = "2026-01-01T00:00:00.000Z";
const message = (kind: ExecutionMessageKind, content: string | object, tool?: string): ExecutionMessage => ({
  seq: 1,
  kind,
  content: typeof content === "string" ? content : JSON.stringify(content),
  occurredAt,
  ...(tool && { tool }),
});
const batch = (...seqs: number[]) => ({ messages: seqs.map((seq) => ({ ...message("TEXT", "x"), seq })) });
const install = (operationId: string, state: string, more?: object) =>
  message("PROGRESS", { type: "document_runtime_progress", operationId, state, ...more });
const contents = (messages: readonly ExecutionMessage[]) => messages.map(({ content }) => content);

test("a realtime batch is sorted, and an unreadable message keeps its place", () => {
  const messages = [...batch(4, 2).messages, { seq: 3, kind: "NEW" }];
  expect(executionMessagesFromRealtimePayload({ messages })).toMatchObject([
    { seq: 2 },
    { seq: 3, kind: "ERROR", unreadable: true },
    { seq: 4 },
  ]);
  expect(executionMessagesFromRealtimePayload(undefined)).toEqual([]);
});

test.each([
  [batch(), "WORK_EXECUTION_REALTIME_MESSAGES_INVALID"],
  [batch(...Array(101).keys()), "WORK_EXECUTION_REALTIME_MESSAGES_INVALID"],
  [batch(2, 4), "WORK_EXECUTION_REALTIME_MESSAGES_GAP"],
  [batch(2, 2), "WORK_EXECUTION_REALTIME_MESSAGES_GAP"],
  [{ messages: [{}] }, "WORK_EXECUTION_MESSAGE_RESPONSE_INVALID"],
])("an unusable batch fails: %#", (payload, code) => {
  expect(() => executionMessagesFromRealtimePayload(payload)).toThrow(code);
});

test("content readers keep only what they can read", () => {
  const approval = { approvalId: "a", action: "run", target: "" };
  const read = (more: object) =>
    readApprovalRequestMessage(message("APPROVAL_REQUEST", { ...approval, ...more }));
  expect(read({ viewerCanRespond: true, reason: 1 })).toStrictEqual(approval);
  expect(read({ approvalId: "" })).toBeUndefined();
  const resolution = { requestId: "r", status: "RESOLVED" };
  expect(readHumanResolution(message("HUMAN_RESOLVED", { ...resolution, kind: "X" }))).toStrictEqual(
    resolution,
  );
  expect(readDocumentRuntimeProgress(install("a", "ready", { totalBytes: 1.5 }).content)).toBeUndefined();
  const failure = { code: "EMPLOYEE_REPLY_EVALUATION_X", failedDimensions: ["X", "CRITERIA", "SAFETY"] };
  expect(readEmployeeReplyEvaluation({ ...failure, status: "REJECTED" })?.failedDimensions).toEqual([
    "SAFETY",
    "CRITERIA",
  ]);
  expect(readEmployeeReplyEvaluation({ ...failure, status: "UNAVAILABLE" })?.failedDimensions).toEqual([]);
});

test("chunks merge, and an installation shows only its latest state", () => {
  const [ready, other] = [install("a", "ready"), install("b", "preparing")];
  const merged = mergeConsecutiveExecutionMessages([
    ...["ha", "ha"].map((text) => message("TEXT", text)),
    install("a", "preparing"),
    ready,
    other,
  ]);
  expect(contents(merged)).toEqual(["haha", ready.content, other.content]);
});

test("an answer and an open question are each shown once", () => {
  const upload = message("TOOL_CALL", "{}", "attachment_upload");
  const shown = (...messages: ExecutionMessage[]) => contents(displayedExecutionMessages(messages, true));
  expect(shown(message("TEXT", "Done. "), upload, message("FINAL_RESPONSE", "Done.\n\n- a"))).toEqual([
    "{}",
    "Done.\n\n- a",
  ]);
  const streamed = message("TEXT", "<!-- CORVANE_FINAL_RESPONSE_BEGIN -->\nFirst. Last.");
  expect(shown(streamed, message("FINAL_RESPONSE", "Last."))).toEqual(["First. Last."]);
  const asked = message("HUMAN_REQUEST", { requestId: "r", prompt: "Which one?" });
  expect(shown(message("TEXT", "Which "), message("TEXT", "one?"), asked)).toEqual([asked.content]);
});

const link = "- [a.md](attachment://1)";
test.each([
  [`Done\n${link}\n`, `Done\n${link}`],
  [`Done\n---\n${link}`, "Done"],
  [`Done\n\n${link}\n\n${link}`, "Done"],
  ["Done\n---", "Done\n---"],
])("footer of %j", (text, stripped) => expect(stripTrailingFooterLines(text)).toBe(stripped));
