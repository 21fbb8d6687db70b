/*
 * Checks how runWorkbenchSession recovers from a failed run: which folder the second attempt uses,
 * whether the session goes on, and when there is no second attempt. The setup makes a fake bridge
 * whose first run rejects with a chosen code while later runs succeed. Its start function sends a
 * complete local request with some fields replaced, and the tests then look at the calls that the
 * mocks recorded. Two starts from one setup share a continuation cache.
 */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { WorkbenchRunRequest } from "@corvane/product-ui/workbench/types.ts";
import { expect, test, vi } from "vitest";
import type { WorkbenchRunInput } from "../../../shared/workbench/payloads.ts";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { createDesktopWorkbenchInitialization } from "../initialization.ts";
import { runWorkbenchSession } from "./run.ts";

const local: WorkbenchDirectory = { path: "/old", authorizationId: "grant", binding: "project" };
/**
 * Path and binding are those of the local directory; the authorization id alone makes it a remote
 * session's.
 */
const remote = { ...local, authorizationId: "cloud-workbench-remote:s1" };

function setUp(firstFailure: string, picked: object | null = { path: "/new", bookmark: "fresh" }) {
  // The code comes after other text in the message, so recognition has to find it inside a longer
  // string.
  const run = vi
    .fn(async (_input: WorkbenchRunInput) => ({ id: "s1" }))
    .mockRejectedValueOnce(new Error(`Remote call failed: ${firstFailure}`));
  const pick = vi.fn((_expected?: string) => picked);
  // Numbers the managed folders, so a test can tell a new folder from a cached one.
  let managed = 0;
  const { bridge } = fakeBridge({
    workbench: { run },
    directories: { pick, createManaged: () => ({ path: `/managed-${(managed += 1)}`, bookmark: "m" }) },
  });
  const initialization = createDesktopWorkbenchInitialization();
  const explainPicker = vi.fn();
  const continuations = new Map();
  const start = (request: Partial<WorkbenchRunRequest>) =>
    runWorkbenchSession(
      { bridge, workspaceId: "w1", initialization, continuations, explainPicker },
      {
        directory: local,
        prompt: "Go",
        userText: "Go",
        mode: "DEFAULT",
        approvalPolicy: "never",
        executionLocation: "local",
        attachmentIds: [],
        ...request,
      },
    );
  return { start, run, pick, initialization, explainPicker };
}

test("a lapsed grant is requested again, and the same session goes on", async () => {
  const { start, run, pick, initialization } = setUp("DIRECTORY_SCOPE_DENIED");
  // Fills the catalog beforehand, so that the last check can show that the failure emptied it.
  await initialization.models.load(async () => []);
  await start({ resumeSessionId: "s1", assistantConversation: false });
  expect(pick.mock.calls).toEqual([["/old"]]);
  expect(run.mock.lastCall?.[0]).toMatchObject({ directoryBookmark: "fresh", resumeSessionId: "s1" });
  // The value false becomes undefined and is then left out, so the request lacks the key
  // altogether.
  expect(run.mock.lastCall?.[0]).not.toHaveProperty("assistantConversation");
  expect(initialization.models.peek()).toBeUndefined();
});

test("when the folder is gone, the message starts a new task in another", async () => {
  const { start, run, pick, explainPicker } = setUp("DIRECTORY_UNAVAILABLE");
  await start({ resumeSessionId: "s1", expectedClarificationId: "q1" });
  // The picker was called once and without arguments: a folder that is gone is not suggested
  // again.
  expect([pick.mock.calls, explainPicker.mock.calls.length]).toEqual([[[]], 1]);
  const retried = run.mock.lastCall![0];
  expect(retried.directory).toBe("/new");
  expect(Object.keys(retried).filter((key) => /resume|expected/.test(key))).toEqual([]);
});

test("a remote session whose folder has lapsed gets a new one, without a picker", async () => {
  const { start, run, pick } = setUp("DIRECTORY_SCOPE_DENIED");
  await start({ directory: remote, resumeSessionId: "s1" });
  // The first attempt cached /managed-1. The denial removes that entry, so the retry creates
  // /managed-2 and does not reuse the lapsed folder.
  expect(run.mock.calls.map(([{ directory, resumeSessionId }]) => [directory, resumeSessionId])).toEqual([
    ["/managed-1", "s1"],
    ["/managed-2", "s1"],
  ]);
  expect(pick).not.toHaveBeenCalled();
});

test("what another device's takeover has refused is sent again from where its files lie", async () => {
  const { start, run } = setUp("WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT");
  const message = { resumeSessionId: "s1", attachmentIds: ["a"] };
  await expect(start(message)).rejects.toThrow();
  const path = "/workspace/sessions/s1";
  // The conflict stored the local folder under the key of the remote directory. Path,
  // authorization id and binding must all match that key for this start to find it.
  await start({ ...message, directory: { ...remote, path, binding: "conversation" } });
  expect(run.mock.lastCall?.[0]).toMatchObject({ directory: "/old", directoryBookmark: "grant" });
});

test.each([
  ["a new task's folder is gone", "DIRECTORY_UNAVAILABLE", {}, "DIRECTORY_UNAVAILABLE", 0],
  [
    "the files lay in the lost folder",
    "DIRECTORY_UNAVAILABLE",
    { resumeSessionId: "s1", attachmentIds: ["a"] },
    "RESELECT_REQUIRED",
    0,
  ],
  ["the code is only part of a longer one", "DIRECTORY_SCOPE_DENIED_TWICE", {}, "DENIED_TWICE", 0],
  ["the second picker is cancelled", "DIRECTORY_SCOPE_DENIED", {}, "DIRECTORY_SCOPE_DENIED", 1],
  [
    "the first picker is cancelled",
    "",
    { directory: { ...local, authorizationId: "" } },
    "SELECTION_CANCELLED",
    1,
  ],
])("there is no retry when %s", async (_, failure, request, reported, pickers) => {
  // Null makes each picker count as cancelled, so the rows differ in whether one is opened at all.
  const { start, run, pick } = setUp(failure, null);
  await expect(start(request)).rejects.toThrow(reported);
  expect(pick).toHaveBeenCalledTimes(pickers);
  // There is no run when the first picker is cancelled, and exactly one in the other rows.
  expect(run.mock.calls.length).toBeLessThan(2);
});
