/*
 * Runs the payload readers on small inputs and compares what comes back or what is thrown.
 * Accepted and refused inputs stand in two tables of closures, so that each read runs only inside
 * its own assertion. Separate tests cover byte buffers, where ownership of the memory matters, and
 * the orchestration point, whose error carries more than the code.
 */
import { expect, test } from "vitest";
import { readAgentResourceKind } from "../agents/payloadFields.ts";
import { readAssistantChannelProvider } from "../assistantChannels/payloadFields.ts";
import { readAuditEventId } from "../governance/payloadFields.ts";
import { readNotificationIds } from "../inbox/payloadFields.ts";
import { readOrchestrationPoint, readOrchestrationStringArray } from "../orchestrations/payloadFields.ts";
import { readReleaseChannel } from "../updates/payloadFields.ts";
import { readWorkItemMemberAssignee } from "../workItems/payloadFields.ts";
import * as payload from "./payload.ts";

const refused = "IPC_PAYLOAD_INVALID";
type Read = () => unknown;

test("readers take what they name and refuse the rest with one code", () => {
  // Upper case on purpose: the audit reader must return it in lower case.
  const id = "0B5A7D1C-9D0E-4A11-8B22-0123456789AB";
  const taken: readonly (readonly [read: Read, value: unknown])[] = [
    [() => payload.readString({ a: " " }, "a"), " "],
    [() => payload.readNumber({ a: -1 }, "a"), -1],
    [() => payload.readFiniteNumber({ a: -1_000_000 }, "a"), -1_000_000],
    [() => payload.readNullableString({ a: null }, "a"), undefined],
    [() => payload.readStringArrayAllowEmpty({ a: [] }, "a", 1), []],
    [() => readAgentResourceKind({ resourceKind: null }), "AGENT"],
    [() => readAssistantChannelProvider({}), "WECOM"],
    [() => readAuditEventId(id), id.toLowerCase()],
    [() => readOrchestrationPoint({ x: 0.5, y: 1, zoom: 2 }), { x: 0.5, y: 1 }],
    [() => readWorkItemMemberAssignee({ type: "MEMBER", id: "a" }), { type: "MEMBER", id: "a" }],
  ];
  for (const [read, value] of taken) expect(read()).toEqual(value);

  // Several cases sit just past a limit: 2 ** 53 is one above the largest safe integer,
  // 1_000_000.5 is half over the number range, and 17 texts exceed the 16 that `readStringArray`
  // takes.
  const invalidCases: readonly Read[] = [
    () => payload.readRecord([]),
    () => payload.readNumber({ a: 2 ** 53 }, "a"),
    () => payload.readFiniteNumber({ a: 1_000_000.5 }, "a"),
    () => payload.readNullableString({}, "a"),
    () => payload.readNullableString({ a: undefined }, "a"),
    () => payload.readStringArray({ a: [] }, "a"),
    () => payload.readStringArray({ a: Array(17).fill("b") }, "a"),
    () => payload.readStringArrayMaximum({ a: ["b", " "] }, "a", 2),
    () => payload.readOptionalStringArray({}, "a"),
    () => payload.requireNoPayload(null),
    () => readAgentResourceKind({}),
    () => readAgentResourceKind({ resourceKind: "SQUAD" }),
    () => readReleaseChannel({ channel: "nightly" }),
    () => readNotificationIds({ ids: [] }),
    () => readOrchestrationStringArray({ a: [""] }, "a"),
    () => readWorkItemMemberAssignee({ type: "MEMBER", id: "a", role: "x" }),
    () => readWorkItemMemberAssignee({ type: "AGENT", id: "a" }),
  ];
  // Passing an Error compares the whole message, so a reader that added the field's name to the
  // code would fail here. A plain string would match as a part of it.
  for (const read of invalidCases) expect(read).toThrow(new Error(refused));
});

test("bytes are the reader's own", () => {
  const page = new Uint8Array([1, 2, 3, 4]);
  // A view of two bytes on a memory of four, so the reader has to copy. If it returned the view
  // itself, the `fill` below would turn the result into zeros.
  const part = payload.readBytes({ a: page.subarray(1, 3) }, "a");
  page.fill(0);
  expect([...part]).toEqual([2, 3]);
  expect(payload.readBytes({ a: new ArrayBuffer(0) }, "a", true)).toHaveLength(0);
  expect(() => payload.readBytes({ a: new Uint8Array() }, "a")).toThrow(refused);
  expect(() => payload.readBytes({ a: page }, "a", false, 3)).toThrow(refused);
});

test("a graph validation error names its fields, so that editor bugs can be found", () => {
  // `x` is present, so only `y` is listed as missing.
  expect(() => readOrchestrationPoint({ x: 1, actorId: "a" })).toThrow(
    new Error(`${refused}: {"missingFields":["y"],"forbiddenFields":["actorId"]}`),
  );
});
