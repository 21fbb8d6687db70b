/*
 * Sends workbench requests through the IPC layer of a desktop shell that is built on a stub
 * workbench. The stub returns either one stored conversation or the request it was given, so a
 * test can read what got past validation. The cases cover refused payloads, normalised ones, and
 * how much of a conversation is sent back.
 */
import { expect, test } from "vitest";
import { lazy } from "../../shared/async/lazy.ts";
import { conversation, message, messages } from "../../shared/testing/conversations.ts";
import { createDesktopShell } from "../desktopShell.ts";

/**
 * Long enough to exceed every history limit tested below. The outputs object is there to be
 * removed: if it stayed on a listed session, the comparison with conversation() would fail.
 */
const stored = conversation({ history: messages(1, 99), outputs: {} as never });
const workbench = {
  listSessions: async () => [stored],
  listSessionsPage: async () => ({ items: [stored], total: 1, page: 1, pageSize: 10 }),
  renameSession: async () => stored,
  ...Object.fromEntries(
    ["stageAttachments", "stageNativeAttachment", "openResource", "historyPage"].map((name) => [
      name,
      async (request: unknown) => request,
    ]),
  ),
};
const { ipc } = createDesktopShell({
  workbench: lazy(() => workbench as never),
  // The row must return a session, so the input travels back as JSON in its prompt.
  workbenchRun: async (input) => ({ ...stored, prompt: JSON.stringify(input) }),
});

const folder = { workspaceId: "w1", directory: "/work", directoryBookmark: "grant" };
const run = { ...folder, prompt: "", userText: "" };
/**
 * Accepted with a model in the next test, so the two refused rows built on it fail because of the
 * delivery or executionLocation they add.
 */
const answer = { ...run, expectedClarificationId: "q", resumeSessionId: "s1" };
const ID = "0198a7c0-0000-7000-8000-000000000001";
/**
 * The given fields are spread last and replace the valid defaults, so a row spells out just what
 * is wrong with its file.
 */
const withFile = (file: object) => ({
  ...folder,
  files: [{ name: "a.txt", mediaType: "text/plain", bytes: new Uint8Array(), ...file }],
});
const page = { workspaceId: "w1", page: 1, pageSize: 10 };

// A row without a third value expects IPC_PAYLOAD_INVALID. The index in the title tells apart rows
// that share an action.
test.each<[string, unknown, string?]>([
  ["detect", {}],
  ["run", { ...run, trustedContext: "from a page" }],
  ["run", { ...run, assistantConversation: false }],
  ["run", { ...run, attachmentIds: [ID, ID] }],
  ["run", { ...run, speechFileReferences: [{ attachmentId: ID, jobId: "job" }] }],
  ["run", { ...run, model: { provider: "nobody", model: "m" } }],
  ["run", { ...run, mcpServerIds: ["server"] }, "WORKBENCH_MCP_SELECTION_INVALID"],
  ["run", { ...answer, delivery: "queue" }],
  ["run", { ...answer, executionLocation: "cloud" }],
  ["stage-attachments", { ...folder, files: [] }],
  ["stage-attachments", withFile({ name: ".." })],
  ["stage-attachments", withFile({ mediaType: "text" })],
  ["stage-attachments", withFile({ relativePath: "../a.txt" })],
  ["stage-native-attachment", { ...folder, file: { sourcePath: "/a", name: "b/a", size: 1 } }],
  ["open-resource", { ...folder, path: " " }],
  ["list-page", { ...page, query: "needs ids" }],
  ["list-page", { ...page, sessionIds: [], query: "x".repeat(101) }],
  ["history-page", { sessionId: "s1", limit: "5" }],
  ["control-goal", { sessionId: "s1", control: { action: "edit", objective: " ", userText: "" } }],
  ["control-goal", { sessionId: "s1", control: { action: "pause", objective: "x" } }],
  ["update-approval-policy", { sessionId: "s1", approvalPolicy: "on_request" }],
  ["suggest-prompt", { sessionId: "s1" }],
  ["ui-resolve", { sessionId: "s1", requestId: "r", result: {} }, "WORKBENCH_UI_RESULT_INVALID"],
])("%s refuses malformed payload %#", async (action, payload, code = "IPC_PAYLOAD_INVALID") => {
  // The code matters: the stub has no controlGoal, for example, so a payload that wrongly got
  // through would reject too, but with another message.
  await expect(ipc.invoke(`workbench:${action}`, payload)).rejects.toThrow(code);
});

test("accepted payloads are normalised", async () => {
  const started = await ipc.invoke("workbench:run", {
    ...answer,
    model: { provider: "openai", model: " m " },
  });
  expect(JSON.parse((started as typeof stored).prompt)).toEqual({
    ...answer,
    model: { provider: "OPENAI", model: "m" },
  });
  // The name loses its outer spaces, and a relative path that stays inside the folder is accepted,
  // unlike "../a.txt" above.
  const file = withFile({ name: " a.txt ", relativePath: "docs/a.txt" });
  expect(await ipc.invoke("workbench:stage-attachments", file)).toMatchObject({ files: [{ name: "a.txt" }] });
});

test("no list or edit sends a whole conversation to the page", async () => {
  expect(await ipc.invoke("workbench:list", { workspaceId: "w1" })).toEqual([conversation()]);
  // Of the 99 messages, the home page's rule keeps just message 96.
  expect(await ipc.invoke("workbench:list-page", page)).toHaveProperty("items", [
    conversation({ history: [message(96)] }),
  ]);
  // The last 30 of 99 entries are messages 70 to 99.
  expect(await ipc.invoke("workbench:rename-session", { sessionId: "s1", title: "New" })).toHaveProperty(
    "history",
    messages(70, 99),
  );
});
