/*
 * Pins down how executions are grouped, counted, named and explained, mostly with tables of inputs
 * and expected results. Labels come from the en-US translator, so a changed translation can break
 * the tests that spell out English words. Where a message key is enough, the expected text is
 * looked up through the same translator.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { approvalActionLabel, summarizeApprovalToolTarget } from "./approvalTexts.ts";
import { executionRetryKind, humanRequestFailureCause, isArtifactDeliveryFailure } from "./failures.ts";
import { interventionPrompt } from "./intervention.ts";
import type { ExecutionMessage } from "./records.ts";
import { executionCountSummary, executionStateLabel, queueWaitMinutes } from "./status.ts";
import { buildExecutionTimeline, toolResultsByCall } from "./timeline.ts";

const t = createTranslator("en-US");

test("adjacent calls form a group, and each gets the result of its own tool", () => {
  const messages = [
    "TOOL_CALL a",
    "TOOL_CALL b",
    "TOOL_RESULT b",
    "TOOL_RESULT a",
    "TOOL_CALL a",
    "TEXT",
    "TOOL_CALL b",
    "FINAL_RESPONSE",
  ].map((line, index) => {
    const [kind, tool] = line.split(" ");
    return { seq: index + 1, kind, tool, content: "", occurredAt: "" } as ExecutionMessage;
  });
  // The results between calls 2 and 5 are skipped, so these calls stay in one group. The text at 6
  // ends it, and call 7 begins another.
  expect(
    buildExecutionTimeline(messages).map((entry) =>
      entry.type === "MESSAGE" ? entry.item.seq : entry.calls.map(({ seq }) => seq),
    ),
  ).toEqual([[1, 2, 5], 6, [7]]);
  // The pairs come in the order of the results, not of the calls. Calls 5 and 7 have no result and
  // are absent.
  expect([...toolResultsByCall(messages)].map(([call, { seq }]) => [call, seq])).toEqual([
    [2, 3],
    [1, 4],
  ]);
});

// 90 seconds round up to 2 minutes, and a time already past still gives 1. Without a reason, a
// wait of 59 seconds is too short to mention. 172,800 seconds are 2,880 minutes, more than the
// 1,440 of a day.
test.each([
  ["RUNNER_CAPACITY_FULL", 10, 90, 2],
  [undefined, 59, 90, undefined],
  [undefined, 60, -5, 1],
  ["TARGET_OFFLINE", 60, 172_800, undefined],
])("queued for %s, idle for %i s, expiring in %i s: %s minutes", (queueReason, idle, left, minutes) => {
  // The current time is passed as 0, so idle times lie before the epoch and expiry times after it.
  const at = (seconds: number) => new Date(seconds * 1000).toISOString();
  expect(
    queueWaitMinutes(
      { state: "queued", queueReason, lastActivityAt: at(-idle), queueExpiresAt: at(left) },
      0,
    ),
  ).toBe(minutes);
});

test("states are counted and named in any letter case", () => {
  const runs = ["awaiting_approval", "LEASED", "RUNNING", "FAILED"].map((state) => ({ state }));
  // LEASED and RUNNING count together as running, while FAILED belongs to no count.
  expect(executionCountSummary(runs, "en-US", t)).toBe("2 running · 1 waiting for a person");
  expect(["running", "Paused"].map((state) => executionStateLabel(state, t))).toEqual(["Running", "Paused"]);
});

// The Chinese summary counts only as the full phrase and together with TASK_FAILED, whereas the
// closed connection is recognized under another code.
test.each([
  ["task_artifact_delivery_incomplete", "", "artifact"],
  ["TASK_FAILED", "附件未上传", "artifact"],
  ["TASK_FAILED", "附件", undefined],
  ["OTHER", "附件未上传", undefined],
  ["OTHER", "The Connection was CLOSED", "connection"],
])("%s with “%s” suggests a retry for: %s", (failureCode, resultSummary, kind) => {
  const run = { state: "FAILED", failureCode, resultSummary };
  expect(executionRetryKind({ ...run, retryAllowed: true })).toBe(kind);
  expect(executionRetryKind({ ...run, retryAllowed: false })).toBeUndefined();
  // Holds for each row that suggests a retry, "connection" included.
  expect(isArtifactDeliveryFailure(failureCode, undefined, resultSummary)).toBe(kind !== undefined);
});

// A code is found inside longer text, but 4220 must not pass for 422.
test.each([
  ["WORKBENCH_CLOUD_ATTACHMENT_DOWNLOAD_FAILED:422 WORKSPACE_CHECKPOINT", "checkpointDownload"],
  ["WORKBENCH_CLOUD_ATTACHMENT_DOWNLOAD_FAILED:4220", "unconfirmed"],
  ["x: WORKBENCH_CLOUD_ATTACHMENT_DELIVERY_CONTENT_INVALID.", "attachmentContent"],
] as const)("the cause of %s", (failure, cause) => {
  expect(humanRequestFailureCause(failure, t)).toBe(t(`work.humanRequest.cause.${cause}`));
});

// The number and the second "A" are dropped from the JSON options, and list marks and bold signs
// from the written ones. Broken JSON, and a heading that only starts like "Options", leave the
// text as it is.
test.each([
  ['Stuck.\n```JSON\n{"question":"Which?","options":["A",{"label":"B"},7,"A"]}\n```', "Which?", ["A", "B"]],
  [
    "The key is missing.\r\nOptions:\n1. Add it\n- **Skip** it\nTell me.",
    "The key is missing.\nTell me.",
    ["Add it", "Skip it"],
  ],
  [
    "```json\n{broken\n```\nOptions already ruled out:\n- A",
    "```json\n{broken\n```\nOptions already ruled out:\n- A",
    [],
  ],
])("an intervention offers its answers: %#", (resultSummary, prompt, suggestions) => {
  const run = { failureSafeMessage: "short", resultSummary };
  expect(interventionPrompt({ ...run, state: "AWAITING_INTERVENTION" })).toEqual({ prompt, suggestions });
  expect(interventionPrompt({ ...run, state: "FAILED" })).toBeUndefined();
});

test("an approval is worded by its action and its tool call", () => {
  // "constructor" is a name that plain objects inherit, so this fails if the lookup finds
  // inherited members.
  expect(["file_change", "constructor"].map((action) => approvalActionLabel(action, t))).toEqual([
    "Change files",
    "constructor",
  ]);
  // The number and the blank path are left out of the summary.
  const target = JSON.stringify({ name: "attach_files", arguments: { paths: ["a", 1, " ", "b", "c"] } });
  expect(summarizeApprovalToolTarget(target, "en-US")).toBe("a, b, and c");
  expect(summarizeApprovalToolTarget("rm -rf x", "en-US")).toBeUndefined();
});
