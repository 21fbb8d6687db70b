/*
 * Checks which payloads the group chat requests accept and refuse, and which defaults they fill
 * in. Both request groups are merged by method name, and `read` takes a payload through the same
 * check and reading that `payloadReader` offers. Small builders make valid parts, which the tables
 * of cases then stretch to a limit or spoil.
 */
import { expect, test } from "vitest";
import { payloadReader, type Request } from "../ipc/contract.ts";
import { groupChatsRequests } from "./requests.ts";
import { groupChatWorkRequests } from "./workRequests.ts";

const requests: Readonly<Record<string, Request>> = {
  ...groupChatsRequests.requests,
  ...groupChatWorkRequests.requests,
};

/**
 * The two passes fill the same array, which for `createRoom` ends as "w" and the room. The check
 * comes first, so that wrong keys are refused before any value is read.
 */
function read(method: string, payload: object): unknown[] {
  const reader = payloadReader(requests[method] as Request);
  const values: unknown[] = [];
  // Every request here needs a workspace, so the cases needn't name one.
  const whole = { workspaceId: "w", ...payload };
  reader.check(whole);
  reader.read(whole, values, true);
  reader.read(whole, values, false);
  return values;
}

/**
 * It has version digit 4 and variant digit 9, so it also fits the pattern for client message ids.
 */
const id = "0b0f1d7e-6f5c-4a53-9a43-0d5f6c1b7e11";
const room = { title: "", description: "", visibility: "PRIVATE" };
const people = (count: number, type = "ORCHESTRATION") => Array.from({ length: count }, () => ({ id, type }));
/**
 * One byte is the least that passes: a case below shows that a file without bytes is refused. An
 * empty media type is fine.
 */
const file = () => ({ fileName: "a", mediaType: "", bytes: new Uint8Array([1]) });
const files = (count: number) => Array.from({ length: count }, file);
const ids = (count: number) => Array.from({ length: count }, () => id);
const send = { roomId: "r", content: "" };
const announcement = {
  roomId: "r",
  content: "",
  publishMode: "SILENT",
  seen: { content: "", fileIds: [] },
};
const execution = (command: object) => ({ roomId: "r", command });
const about = { sourceMessageId: id };

test("what a page leaves out gets its usual value", () => {
  expect(read("createRoom", room)).toEqual([
    "w",
    { ...room, kind: "GROUP", invocationPolicy: "EXPLICIT_MENTION" },
  ]);
});

// Several cases sit right on a limit: 100 participants, 10 kept files with no new ones, 20
// attachment ids. Their partners in the next table go one over, with 101, 4 + 7 = 11 and 21.
test.each([
  ["createRoom", { ...room, participants: people(100) }],
  ["createRoom", { ...room, coordinator: { id, type: "SQUAD" } }],
  ["updateRoom", { ...room, roomId: "r", seen: room }],
  ["sendMessage", { ...send, attachments: files(1), clientMessageId: `${id.toUpperCase()}:note` }],
  ["publishAnnouncement", { ...announcement, existingFileIds: ids(10), attachments: [] }],
  ["updatePreference", { roomId: "r", patch: {} }],
  ["execution", execution({ action: "answer", ...about, text: "", userText: "", attachmentIds: ids(20) })],
  ["execution", execution({ action: "list" })],
])("%s accepts %o", (method, payload) => {
  expect(() => read(method, payload)).not.toThrow();
});

// "toString" is there because every plain object inherits that name. It is refused only as long as
// actions are looked up among own keys.
test.each([
  ["createRoom", { ...room, roomId: "r" }],
  ["createRoom", { ...room, participants: people(101) }],
  ["createRoom", { ...room, participants: people(1, "BOT") }],
  ["updateRoom", { ...room, roomId: "r" }],
  ["sendMessage", { ...send, attachments: [], purpose: "NOTE" }],
  ["sendMessage", { ...send, attachments: [{ ...file(), bytes: new Uint8Array() }] }],
  ["sendMessage", { ...send, attachments: [{ ...file(), path: "/etc/passwd" }] }],
  ["publishAnnouncement", { ...announcement, existingFileIds: ids(4), attachments: files(7) }],
  ["updatePreference", { roomId: "r", patch: { title: "" } }],
  ["execution", execution({ action: "answer", ...about, text: "", userText: "", attachmentIds: ids(21) })],
  ["execution", execution({ action: "list", ...about })],
  ["execution", execution({ action: "stageAttachments", ...about, files: [] })],
  ["execution", execution({ action: "resume", ...about })],
  ["execution", execution({ action: "toString" })],
])("%s refuses %o", (method, payload) => {
  // Matching the message matters: a TypeError, say from a mistyped method name, would otherwise
  // pass for a refusal.
  expect(() => read(method, payload)).toThrow("IPC_PAYLOAD_INVALID");
});
