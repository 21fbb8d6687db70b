/*
 * Checks what the session parser fills in, rewrites and refuses, with which error code, and how it
 * converts a record that has no schema version. The cases lay a few members over one valid
 * conversation, so that a changed result or an error can be put down to these members. Most
 * compare only the part of the result that matters; the first compares serialized text, because
 * there the order of members counts.
 */
import { expect, test } from "vitest";
import { conversation } from "../../../shared/testing/conversations.ts";
import { isLegacyStoredWorkbenchSession, parseStoredWorkbenchSession } from "./workbenchSession.ts";

const uuid = "0198a1b2-0000-7000-8000-000000000001";
const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
const session = conversation();
/** From before there were schema versions. */
const { schemaVersion: _, ...oldSession } = session;
const attachment = { id: uuid, mediaType: "text/plain", name: "a.txt", size: 0 };
/**
 * The blank prompt is valid only thanks to the attachment. One case below gives it a text, and
 * another takes the attachment away and expects a refusal.
 */
const queued = { id: uuid, prompt: " ", attachments: [attachment], createdAt: 3 };
const context = { projectPath: null, executionLocation: "cloud", mode: "PLAN", dedicated: false };

test("a record gets its defaults, and its members the order in which they are stored", () => {
  // Spread after the others, these overwrite the values of the conversation with undefined, so the
  // parser has to supply the defaults.
  const absent = { directoryBinding: undefined, executionLocation: undefined, mcpServerIds: undefined };
  const { prompt, ...others } = session;
  // The prompt comes first, `more` is unknown to the parser, a false cloudSynced is read as
  // absent, and a null policy as "on-request".
  const shuffled = { prompt, more: 1, cloudSynced: false, ...others, ...absent, approvalPolicy: null };
  // Strings are compared because an object comparison would not notice a different order of
  // members.
  expect(JSON.stringify(parseStoredWorkbenchSession(shuffled))).toBe(JSON.stringify(session));
});

// The first object is laid over the valid session; the second is the part of the parsed record
// that it must lead to.
test.each<[given: object, read: object]>([
  [{ title: "  周报 " }, { title: "周报" }],
  // Nobody has chosen it there.
  [{ id: "automation-1", approvalPolicy: "never" }, { approvalPolicy: "on-request" }],
  [{ experience: "digital-companion", approvalPolicy: "never" }, { approvalPolicy: "on-request" }],
  [
    { id: "automation-1", approvalPolicy: "never", isPolicyChosen: true },
    { approvalPolicy: "never", isPolicyChosen: true },
  ],
  [{ approvalPolicy: "never" }, { approvalPolicy: "never", isPolicyChosen: true }],
  [
    { title: "好的，我来整理周报", titleStatus: "generated" },
    { title: "整理周报", titleStatus: "fallback" },
  ],
  [
    { title: "好的，我来整理周报", titleStatus: "manual" },
    { title: "好的，我来整理周报", titleStatus: "manual" },
  ],
  [
    { ownerScope: owner, sessionContext: null },
    { ownerScope: owner, sessionContext: null },
  ],
  [{ sessionContext: { ...context, grant: "x" } }, { sessionContext: context }],
  [{ queuedMessages: [queued] }, { queuedMessages: [{ ...queued, prompt: "" }] }],
  [{ queuedMessages: [{ ...queued, prompt: "Hi" }] }, { queuedMessages: [{ userText: "Hi" }] }],
  [{ mcpServerIds: [uuid, uuid] }, { mcpServerIds: [uuid] }],
  [{ model: { provider: "openai", model: "" } }, { model: { provider: "OPENAI", model: "" } }],
])("%j is read as %j", (given, read) => {
  // toMatchObject ignores members that are not named but wants arrays of the same length, so the
  // case with a doubled server id does prove that one of them is gone.
  expect(parseStoredWorkbenchSession({ ...session, ...given })).toMatchObject(read);
});

// Some of these are near misses: a null schemaVersion is still a version key and doesn't make the
// record an old one, an undefined projectPath is not the permitted null, and ["PLAN"] would look
// like "PLAN" if it were turned into a string.
test.each([
  { schemaVersion: 1 },
  { schemaVersion: null },
  { protocolSource: undefined },
  { id: "-s" },
  { title: " " },
  { mode: null },
  { prompt: "a\0" },
  { createdAt: -1 },
  { ownerScope: { ...owner, workspaceId: "w2" } },
  { sessionContext: { ...context, projectPath: undefined } },
  { sessionContext: { ...context, mode: ["PLAN"] } },
  { queuedMessages: [queued, queued] },
  { queuedMessages: [{ ...queued, attachments: [] }] },
])("a record with %j is refused", (given) => {
  expect(() => parseStoredWorkbenchSession({ ...session, ...given })).toThrow(
    "WORKBENCH_SESSION_STORE_INVALID",
  );
});

test("a wrong selection of MCP servers has its own code, whatever else is wrong further on", () => {
  // The server ids are read before the execution location and before the version is compared, so
  // their error is thrown first.
  const wrong = { ...session, mcpServerIds: null, executionLocation: "moon", schemaVersion: 1 };
  expect(() => parseStoredWorkbenchSession(wrong)).toThrow("WORKBENCH_MCP_SELECTION_INVALID");
});

test("a record without a version gets a history of entries, and no old terminal output", () => {
  const exit = { kind: "error", message: "CLI 失败，退出码 1\n", at: 4 };
  const history = [
    { kind: "output", message: "", at: 1 },
    { kind: "status", message: "\u001b[1mstarted", at: 2 },
    { kind: "output", message: "a\r\nb\rc", at: 3 },
    { kind: "question", at: 3 },
    exit,
  ];
  // Both outputs end up in one entry with the time of the first. Its three lines are a, b and c,
  // since \r\n and a lone \r each end a line, and the empty message adds none. The escape sequence
  // is gone from the status, and the question leaves no entry.
  const started = [
    { sequence: 1, at: 1, kind: "legacy-log", lineCount: 3 },
    { sequence: 2, at: 2, kind: "status", message: "started" },
  ];
  // Further entries come after the exit error, which is what the next cases depend on.
  const read = (...more: object[]) =>
    parseStoredWorkbenchSession({ ...oldSession, history: [...history, ...more] });
  expect(isLegacyStoredWorkbenchSession(oldSession)).toBe(true);
  expect(read()).toMatchObject({ schemaVersion: 2, protocolSource: "legacy-stdio" });
  expect(read().history).toEqual([...started, { ...exit, sequence: 3 }]);
  // The exit error gives way to the more telling error behind it, which takes over sequence 3 and
  // gets a code.
  expect(read({ kind: "error", message: "missing API key", at: 5 }).history).toEqual([
    ...started,
    { sequence: 3, at: 5, kind: "error", message: "missing API key", code: "model_configuration" },
  ]);
  // A question is dropped from the history, yet its time is checked: a string is refused.
  expect(() => read({ kind: "question", at: "5" })).toThrow("WORKBENCH_SESSION_STORE_INVALID");
});
