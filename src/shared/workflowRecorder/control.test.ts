/*
 * Runs the recorder's push checks on plain objects. Desktop inputs go through a table of valid and
 * invalid shapes, built by spreading small valid fixtures and changing one aspect; states and
 * speech events are checked separately.
 */
import { expect, test } from "vitest";
import {
  isWorkflowRecorderControlState,
  isWorkflowRecorderDesktopClickEvent,
  isWorkflowRecorderSpeechEvent,
} from "./control.ts";

const input = { sessionId: "s", timestamp: 1, processId: 4 };
/**
 * Has no `action`, so it relies on a missing action meaning a click.
 */
const click = { ...input, button: "left", x: 1, y: 2 };
const typing = { ...input, action: "type", inputKind: "text", characterCount: 3 };
const target = { provider: "windows-uia", role: "Edit" };

// The refused rows include an unknown action, members that belong to another action, a count over
// the limit, a foreign provider, incomplete bounds and an array.
test.each([
  [true, click],
  [true, { ...click, action: "click", semanticTarget: { ...target, capabilities: [], confidence: 1 } }],
  [true, { ...input, action: "focus" }],
  [true, typing],
  [false, { ...click, action: "drag" }],
  [false, { ...click, characterCount: 1 }],
  [false, { ...click, action: "focus" }],
  [false, { ...typing, characterCount: 10_001 }],
  [false, { ...click, semanticTarget: { ...target, provider: "corvane-dom" } }],
  [false, { ...click, semanticTarget: { ...target, bounds: { x: 1 } } }],
  [false, [click]],
])("%s for the desktop input %j", (valid, event) => {
  expect(isWorkflowRecorderDesktopClickEvent(event)).toBe(valid);
});

test("other pushes are checked by their kind", () => {
  const state = {
    sessionId: "s",
    workspaceId: "w",
    phase: "paused",
    startedAt: 1,
    elapsedMs: 2,
    updatedAt: 3,
  };
  expect(isWorkflowRecorderControlState(state)).toBe(false);
  expect(isWorkflowRecorderControlState({ ...state, externalInputAvailable: false })).toBe(true);
  const speech = { sessionId: "s", text: "Hello" };
  expect(isWorkflowRecorderSpeechEvent({ ...speech, type: "result", confidence: 0.5 })).toBe(true);
  expect(isWorkflowRecorderSpeechEvent({ ...speech, type: "error" })).toBe(false);
  // An inherited property name must not pass as an event type.
  expect(isWorkflowRecorderSpeechEvent({ ...speech, type: "toString" })).toBe(false);
});
