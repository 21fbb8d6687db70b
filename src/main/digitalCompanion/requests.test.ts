/*
 * Exercises the payload checks between a page and the companion service by invoking the shell's
 * IPC channels against mocked methods. One table lists payloads that must be refused with a given
 * code, the other lists method inputs and what the service must receive for them. Both use the
 * same shell and mocks, built once when the module loads.
 */
import { expect, test, vi } from "vitest";
import { buildPayload, type Request } from "../../shared/ipc/contract.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { digitalCompanionRequests } from "../../shared/digitalCompanion/requests.ts";
import { createDesktopShell } from "../desktopShell.ts";

const names = ["update", "send", "importMemory", "updateMemoryRecord", "deleteMemoryRecord", "movePet"];
/**
 * The keys are service method names. `archiveConversation` is missing on purpose, since one row
 * below expects an operation that the service lacks to be refused.
 */
const service = Object.fromEntries(
  [...names, "openPreview", "chatWindowState"].map((name) => [name, vi.fn<(...values: unknown[]) => void>()]),
);
const { ipc } = createDesktopShell({ digitalCompanion: lazy(() => service as never) });

const workspaceId = "w1";
const seen = { enabled: true, name: "", mission: "", personality: "calm", avatar: "aurora" };
/**
 * Valid as it stands, so that a row can spoil a single field. It carries the wished values at the
 * top and the ones the user was shown under `seen`.
 */
const profile = { workspaceId, ...seen, seen };
const change = { id: "m", kind: "goal", summary: "s", content: "c" };
const prompt = { workspaceId, prompt: "Hello", userText: "Hello", approvalPolicy: "on-request" };

// A row without a third value expects `IPC_PAYLOAD_INVALID`, the default in the callback.
test.each<[string, unknown, string?]>([
  ["update", { ...profile, avatar: "robot" }],
  ["update", { ...profile, enabled: "true" }],
  ["send", { ...prompt, responseStyle: "detailed" }, "DIGITAL_COMPANION_RESPONSE_STYLE_INVALID"],
  ["send", { ...prompt, trustedContext: "from a page" }],
  ["import-memory", { workspaceId, importId: "i", excludedIndexes: [3, 3] }],
  ["import-memory", { workspaceId, importId: "i", excludedIndexes: [0] }],
  ["update-memory-record", { workspaceId, changes: [] }],
  ["update-memory-record", { workspaceId, changes: Array.from({ length: 201 }, () => change) }],
  ["update-memory-record", { workspaceId, changes: [{ ...change, forgotten: false }] }],
  ["delete-memory-record", { workspaceId, memoryIds: [" "] }],
  ["move-pet", { workspaceId, x: 2_000_000, y: 0 }],
  ["chat-window-state", {}],
  ["open-preview", { workspaceId, kind: "file", name: "a", path: "a", url: "https://a" }],
  ["open-preview", { workspaceId, kind: "link", title: "a", url: "https://a" }],
  // A group of operations that the service doesn't have.
  ["archive-conversation", { workspaceId, sessionId: "s" }, "IPC_CAPABILITY_UNAVAILABLE"],
])("%s refuses payload %#", async (action, payload, code = "IPC_PAYLOAD_INVALID") => {
  await expect(ipc.invoke(`digitalCompanion:${action}`, payload)).rejects.toThrow(code);
});

// The third value is given where the service receives something else than the input: for `send`,
// the empty `attachmentIds` and the false confirmation are dropped, while the empty `userText`
// stays.
test.each<[keyof typeof digitalCompanionRequests.requests, unknown[], unknown[]?]>([
  ["openPreview", [workspaceId, { kind: "browser", title: "News", url: "https://a" }]],
  ["updateMemoryRecord", [workspaceId, [change]]],
  [
    "send",
    [
      workspaceId,
      "Hello",
      undefined,
      { userText: "", attachmentIds: [], sensitivePromptConfirmed: false, approvalPolicy: "on-request" },
    ],
    [workspaceId, "Hello", undefined, { userText: "", approvalPolicy: "on-request" }],
  ],
])("%s passes on what the page gives", async (method, input, received = input) => {
  // Arguments become a payload here, and the shell has to turn it back into the same arguments.
  const payload = buildPayload(digitalCompanionRequests.requests[method] as Request, input);
  await ipc.invoke(digitalCompanionRequests.channel(method), payload);
  expect(service[method]).toHaveBeenCalledWith(...received);
});
