/*
 * Checks the helpers around work item writes: which announcements get through, how a failed write
 * and a failed refresh are kept apart, and which text a failure turns into. Expected texts are
 * built with the translator from message keys, so a change of wording does not break them.
 */
import { createTranslator, type MessageKey } from "@corvane/localization";
import { loadMessages } from "@corvane/localization/messageTables.ts";
import { expect, test, vi } from "vitest";
import { subscribeDesktopWorkItemsChanged } from "./changedEvent.ts";
import {
  desktopWorkItemErrorMessage,
  desktopWorkItemMutationErrorMessage,
  extractProblemMessage,
  readableCollaborationError,
} from "./errorMessages.ts";
import { runDesktopCollaborationMutation, runDesktopExecutionDecision } from "./mutationRunners.ts";

await loadMessages("en-US");
const t = createTranslator("en-US");
const MISMATCH = "DESKTOP_WORK_ITEM_WORKSPACE_MISMATCH";

test("only well-formed announcements reach a listener", () => {
  const received: unknown[] = [];
  const stop = subscribeDesktopWorkItemsChanged((detail) => received.push(detail));
  // Dispatches the raw event, so that malformed details can be sent too.
  const send = (detail: unknown) =>
    dispatchEvent(new CustomEvent("corvane:desktop-work-items-changed", { detail }));
  // The first detail lacks `createdWorkItemId` and is dropped. The second passes despite its empty
  // slug but loses `parentId`, which is a number; `toStrictEqual` would notice even an undefined
  // one. The last comes after `stop`.
  send({ workspaceSlug: "a" });
  send({ workspaceSlug: "", createdWorkItemId: "1", parentId: 7 });
  stop();
  send({ workspaceSlug: "a", createdWorkItemId: "2" });
  expect(received).toStrictEqual([{ workspaceSlug: "", createdWorkItemId: "1" }]);
});

test("a failed refresh does not fail the write, and a failed write does not refresh", async () => {
  const failures: unknown[] = [];
  // Throws at once instead of returning a rejected promise, and both runners have to catch that as
  // well.
  const refresh = () => {
    throw new Error("refresh");
  };
  const report = (failure: unknown) => failures.push(failure);
  expect(await runDesktopCollaborationMutation(async () => "saved", refresh, report)).toBe("saved");
  await runDesktopExecutionDecision(async () => {}, refresh, report);
  await expect(
    runDesktopExecutionDecision(() => Promise.reject(new Error("write")), refresh, report),
  ).rejects.toThrow("write");
  // Each runner's successful write adds one failure, and the rejected write adds none. The first
  // runner returns before its refresh has run, hence the wait.
  await vi.waitFor(() => expect(failures).toHaveLength(2));
});

test.each<[(failure: unknown, translate: typeof t) => string, unknown, MessageKey]>([
  [desktopWorkItemErrorMessage, { status: 404 }, "work.detail.unavailableDescription"],
  [desktopWorkItemErrorMessage, { code: { message: MISMATCH } }, "workItems.errors.workspaceMismatch"],
  [desktopWorkItemErrorMessage, { code: { error: { message: MISMATCH } } }, "workItems.errors.loadFailed"],
  [desktopWorkItemMutationErrorMessage, { status: 409 }, "work.notice.versionConflict"],
  [desktopWorkItemMutationErrorMessage, new Error("WORK_PROJECT_ACCESS_DENIED"), "work.project.forbidden"],
  [desktopWorkItemMutationErrorMessage, new Error("secret text"), "work.notice.operationFailed"],
  [desktopWorkItemMutationErrorMessage, new Error("CONTROL_PLANE_TIMEOUT"), "common.error.networkConnection"],
  [readableCollaborationError, new Error("CONTROL_PLANE_UNREACHABLE"), "common.error.networkConnection"],
  [
    readableCollaborationError,
    new Error("DESKTOP_WORK_COLLABORATION_FAILED:COLLAB_MENTION_NOT_VISIBLE"),
    "work.collaboration.notice.mentionUnavailable",
  ],
  [readableCollaborationError, "AB", "work.collaboration.notice.operationFailed"],
  [readableCollaborationError, "failed: ABC", "work.collaboration.notice.operationFailed"],
])("error text %#", (textOf, failure, key) => {
  // Exact equality also proves that no code was appended: "AB" and "failed: ABC" do not count as
  // codes, while "X:ABC" in the next test does.
  expect(textOf(failure, t)).toBe(t(key));
});

test("an unknown code is appended, and causes are followed without looping", () => {
  expect(readableCollaborationError("X:ABC", t, "load")).toBe(
    `${t("work.collaboration.notice.loadFailed")} (ABC)`,
  );
  expect(extractProblemMessage(new Error("outer", { cause: { detail: " inner " } }))).toBe("inner");
  // An object that is its own cause: the search has to end and find nothing.
  const loop: Record<string, unknown> = {};
  loop["cause"] = loop;
  expect(extractProblemMessage(loop)).toBeUndefined();
});
