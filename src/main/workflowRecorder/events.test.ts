/*
 * Sends events through the same two steps as a page's event, the payload reader and then
 * checkedEvent, and looks at what is kept, changed or refused. Separate tests cover the redaction
 * of credentials and the reading of stored lines. The cases are variations of one valid click and
 * one valid typing action, so each differs from a good event in a single respect.
 */
import { expect, test } from "vitest";
import type { WorkflowRecorderEvent } from "@corvane/client-sdk/workflowRecorder/events.ts";
import { redactSensitiveText } from "@corvane/client-sdk/workflowRecorder/redaction.ts";
import { readWorkflowRecorderEvent } from "../../shared/workflowRecorder/eventPayload.ts";
import { checkedEvent, parseStoredEvents } from "./events.ts";

const click = {
  timestampMs: 10,
  kind: "action",
  text: "Click",
  action: "click",
  source: "desktop",
  button: "left",
};
/**
 * Typing must carry no button; the undefined one is removed again in stored().
 */
const typing = { ...click, action: "type", button: undefined, inputKind: "text", characterCount: 3 };
const button = { provider: "windows-uia", role: "Button", name: "Send" };

/** The event as it would be stored, sent by a page. */
function stored(event: object): WorkflowRecorderEvent {
  // Members set to undefined are removed, so a case can take a member away by overriding it.
  const sent = Object.fromEntries(Object.entries(event).filter(([, value]) => value !== undefined));
  return checkedEvent(readWorkflowRecorderEvent(sent));
}

// The last column names only the members that matter to the case. The text is compared every time,
// to show that the action itself survived.
test.each([
  ["a coordinate off every screen", { ...click, x: 100_001, y: 5 }, { x: undefined, y: 5 }],
  ["more characters than are counted", { ...typing, characterCount: 20_000 }, { characterCount: 10_000 }],
  [
    "an element without a role",
    { ...click, semanticTarget: { ...button, role: " " } },
    { semanticTarget: undefined },
  ],
  [
    "impossible bounds",
    { ...click, semanticTarget: { ...button, bounds: { x: 1, y: 1, width: -1, height: 1 } } },
    { semanticTarget: button },
  ],
  [
    "a credential in an element's name",
    { ...click, semanticTarget: { ...button, name: "token=abcd1234" } },
    { semanticTarget: { ...button, name: "token=[已隐藏]" } },
  ],
])("an action is kept in spite of %s", (_case, event, expected) => {
  const result = stored(event);
  expect({ text: result.text, ...expected }).toEqual({
    text: "Click",
    ...Object.fromEntries(
      Object.keys(expected).map((key) => [key, result[key as keyof WorkflowRecorderEvent]]),
    ),
  });
});

// The code tells which step refused. The reader stops unknown members such as typed text, even
// inside the element, and a coordinate of 1,000,001, while 100,001 above passes it and is merely
// dropped later. The other events are well formed but lack what their kind needs, or carry too
// much.
test.each([
  ["IPC_PAYLOAD_INVALID", { ...click, x: 1_000_001 }],
  ["IPC_PAYLOAD_INVALID", { ...click, typed: "secret" }],
  ["IPC_PAYLOAD_INVALID", { ...click, timestampMs: 1.5 }],
  ["IPC_PAYLOAD_INVALID", { ...click, semanticTarget: { ...button, value: "secret" } }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { ...click, button: undefined }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { ...typing, characterCount: undefined }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { timestampMs: 0, kind: "speech", text: "Hi", frameSequence: 1 }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { timestampMs: 0, kind: "capture", text: "Start" }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { timestampMs: 0, kind: "marker", text: " \0 " }],
  ["WORKFLOW_RECORDER_EVENT_INVALID", { timestampMs: 0, kind: "marker", text: "x".repeat(4001) }],
])("%s refuses %j", (code, event) => {
  // A string given to toThrow only has to occur in the message.
  expect(() => stored(event)).toThrow(code);
});

test.each([
  ["password: hunter22 then", "password: [已隐藏] then"],
  ["我的密码：abcd1234，然后", "我的密码：[已隐藏]，然后"],
  [`Authorization Bearer ${"a1".repeat(20)}== ok`, "Authorization Bearer [已隐藏凭据] ok"],
  [`use sk-${"Ab3_".repeat(6)} here`, "use [已隐藏凭据] here"],
  [`ghp_${"x".repeat(36)}`, "[已隐藏凭据]"],
  ["Open the token list", "Open the token list"],
])("credentials are taken out of %j", (text, expected) => {
  expect(redactSensitiveText(text)).toBe(expected);
  // Redacting a second time must change nothing, so a replacement may not look like a credential
  // itself.
  expect(redactSensitiveText(expected)).toBe(expected);
});

test("a line that the host died over is skipped; any other bad line is no evidence", () => {
  const line = JSON.stringify({ sequence: 1, timestampMs: 0, kind: "marker", text: "One" });
  // The empty line is skipped and the unfinished piece after the last line break is cut off, which
  // leaves two events.
  expect(parseStoredEvents(`${line}\r\n\n${line}\n${line.slice(0, 20)}`)).toHaveLength(2);
  // The same piece followed by a line break counts as a finished line, so its broken JSON is an
  // error.
  expect(() => parseStoredEvents(`${line.slice(0, 20)}\n${line}\n`)).toThrow(SyntaxError);
  expect(() => parseStoredEvents(`{"sequence":1}\n`)).toThrow("WORKFLOW_RECORDER_EVENT_INVALID");
});
