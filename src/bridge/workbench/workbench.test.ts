/*
 * Tests the workbench part of the bridge against a fake transport: what its methods send, how
 * staged files are trimmed and batched, and which pushes get through. Each test builds its own
 * bridge, then reads the recorded `invoke` calls or plays the host by calling a listener kept in
 * `pushes`.
 */
import { expect, test, vi } from "vitest";
import { createBridgeApi } from "../api.ts";

const folder = { workspaceId: "w1", directory: "/work", directoryBookmark: "grant" };

function setUp() {
  const invoke = vi.fn(async (_channel: string, _payload?: unknown) => undefined);
  const pushes = new Map<string, (payload: unknown) => void>();
  const { workbench } = createBridgeApi(
    invoke,
    (channel, listener) => {
      // Keeps one listener for each channel, so a test can deliver a payload by looking up the
      // channel's name.
      pushes.set(channel, listener as (payload: unknown) => void);
      return () => void pushes.delete(channel);
    },
    {
      filePath: () => "",
      // Only "disk.txt" has a native path; a file of any other name resolves to an empty one, like
      // pasted content.
      resolveFilePath: async ({ name }) => (name === "disk.txt" ? "/home/disk.txt" : ""),
    },
  );
  return { workbench, invoke, pushes };
}

test("what a page leaves empty is not sent", async () => {
  const { workbench, invoke } = setUp();
  await workbench.listPage("w1", 1, 10, undefined, "");
  await workbench.historyPage("s1");
  await workbench.run({ ...folder, prompt: "Go", userText: "Go", model: undefined });
  expect(await workbench.stageNativeAttachment(folder, new File([], "pasted.txt"))).toBeNull();
  await workbench.stageNativeAttachment(folder, new File([], "disk.txt"), undefined, "");
  // `toStrictEqual` tells a missing key from one that is undefined, so `model` and the empty
  // `relativePath` must be gone altogether. The pasted file leaves no call at all.
  expect(invoke.mock.calls).toStrictEqual([
    ["workbench:list-page", { workspaceId: "w1", page: 1, pageSize: 10 }],
    ["workbench:history-page", { sessionId: "s1" }],
    ["workbench:run", { ...folder, prompt: "Go", userText: "Go" }],
    [
      "workbench:stage-native-attachment",
      { ...folder, file: { sourcePath: "/home/disk.txt", name: "disk.txt", size: 0 } },
    ],
  ]);
});

test("files are staged with their declared fields only, inside a batch when there is one", async () => {
  const { workbench, invoke } = setUp();
  const file = { name: "a.txt", mediaType: "text/plain", bytes: new Uint8Array([1]) };
  const pageFile = { ...file, lastModified: 1 };
  await workbench.stageAttachments({ ...folder, files: [pageFile] }, "batch");
  // With a batch id the request travels inside the batch channel's envelope, which names the real
  // channel. `lastModified` has been dropped from the file.
  expect(invoke).toHaveBeenCalledExactlyOnceWith("productSettings:desensitization-invoke-file-batch", {
    workspaceId: "w1",
    batchId: "batch",
    channel: "workbench:stage-attachments",
    payload: { ...folder, files: [file] },
  });
});

test("a malformed push never reaches the page", () => {
  const { workbench, pushes } = setUp();
  const listener = vi.fn();
  workbench.onChanged(listener);
  const change = { workspaceId: "w1", sessionId: "s1", areas: ["session"] };
  // The malformed payload goes first, so the single call expected below can only come from the
  // valid one.
  for (const payload of [{ ...change, areas: ["everything"] }, change])
    pushes.get("workbench:changed")?.(payload);
  expect(listener).toHaveBeenCalledExactlyOnceWith(change);
});
