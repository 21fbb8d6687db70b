/*
 * Checks which events match a realtime scope, which ones make the user's work list read again, and
 * when an automation run change is accepted. A small builder makes each event, and two tables feed
 * the events to the matching functions for the workspace "w". The cases share no state, so rows
 * can be added or moved freely.
 */
import { expect, test } from "vitest";
import { automationRunChangedFromEvent, shouldRefreshMyWorkFromRealtime } from "./events.ts";
import { scopeMatches } from "./scopeMatching.ts";
import type { RealtimeScopeType } from "./scopes.ts";
import { realtimeEvent } from "./testing/events.ts";

/**
 * Rows that test matching by aggregate rely on the default id "a": the scope work_item "a"
 * matches, while orchestration_run "b" does not.
 */
const event = (
  aggregateType: string,
  eventType: string,
  payload: Record<string, unknown>,
  aggregateId = "a",
) => realtimeEvent({ aggregateType, aggregateId, eventType, payload });
const inWorkspace = { workspaceId: "w" };
const redaction = event("desensitization_rules", "DesensitizationChanged", {});

// Each row gives the scope's type and id, the event and the expected verdict. Neighbouring rows
// mostly differ in one detail, such as the redaction event, which matches the workspace only once
// it names a target user.
test.each<[RealtimeScopeType, string, ReturnType<typeof event>, boolean]>([
  ["workspace", "w", event("note", "X", inWorkspace), true],
  ["workspace", "w", event("note", "X", { workspaceId: "v" }), false],
  ["workspace", "w", redaction, false],
  ["workspace", "w", { ...redaction, targetUserId: "u" }, true],
  [
    "workspace_members",
    "w",
    event("workspace_member", "WorkspaceMemberDisplayNameChanged", inWorkspace),
    true,
  ],
  ["workspace_members", "w", event("workspace_member", "Other", inWorkspace), false],
  ["work_item", "a", event("Work-Item", "X", {}), true],
  ["work_item", "i", event("execution", "EXECUTION_PROGRESS", { workItemId: "i" }), true],
  ["execution", "a", event("Execution", "X", {}), false],
  ["runtime", "r", event("execution", "EXECUTION_STARTED", { runtimeId: "r" }), true],
  ["runtime", "r", event("execution", "EXECUTION_PROGRESS", { runtimeId: "r" }), false],
  ["agent_execution", "g", event("execution", "EXECUTION_FAILED", { workerId: "g" }), true],
  ["execution_collection", "w", event("execution", "EXECUTION_MESSAGES_APPENDED", inWorkspace), false],
  ["pull_request_collection", "w", event("pull-request", "X", inWorkspace), true],
  ["orchestration_run", "b", event("orchestration_run", "X", {}), false],
])("scope %s %s, case %#", (type, id, given, matches) => {
  expect(scopeMatches("w", { type, id }, given)).toBe(matches);
});

// The second row is true despite the foreign workspace "v" and the lower-case type, because
// collaboration events are decided before the workspace check and their type is upper-cased first.
// The third row fails on the workspace alone, the fourth because progress is no lifecycle event.
test.each([
  [event("work_item", "WORK_ITEM_CHANGED", { ...inWorkspace, workItemId: "a" }), true],
  [event("work_item_collaboration", "comment_created", { workspaceId: "v", workItemId: "a" }), true],
  [event("execution", "EXECUTION_FAILED", { workspaceId: "v" }), false],
  [event("execution", "EXECUTION_PROGRESS", inWorkspace), false],
])("whether my work is read again, case %#", (given, refreshes) => {
  expect(shouldRefreshMyWorkFromRealtime(given, "w")).toBe(refreshes);
});

test("an automation run change needs its schema version and its own aggregate", () => {
  const change = { runId: "a", automationId: "b", createdBy: "c", workspaceConversationRequested: true };
  const read = (schemaVersion: number, aggregateId: string) =>
    automationRunChangedFromEvent(
      event(
        "automation_run",
        "AUTOMATION_RUN_CHANGED",
        { ...change, ...inWorkspace, schemaVersion },
        aggregateId,
      ),
      "w",
    );
  // The first call also shows that workspaceId and schemaVersion are left out of the result. The
  // last fails because runId "a" differs from the aggregate "z".
  expect([read(1, "a"), read(2, "a"), read(1, "z")]).toEqual([change, undefined, undefined]);
});
