import { expect, test } from "vitest";
import { safeJsonRecord, safeLaunchInputs, stringMap } from "./jsonRecord.ts";
import { definitionInput, parseInstance } from "./records.ts";

const ID = "3b241101-e2bb-4255-8caf-4136c566a962";
const OTHER = "9f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e11";
const RESPONSE_INVALID = "DESKTOP_VALUE_FLOW_RESPONSE_INVALID";

const stage = (position: number, id = ID) => ({
  id,
  name: "Stage",
  position,
  completionEvidenceRequired: false,
});
const operation = (stageId: string, position: number, id = ID) => ({
  id,
  stageId,
  name: "Call",
  position,
  required: true,
});
const input = { name: "Flow", description: "", timeZone: "Asia/Shanghai" };
const empty = { stages: [], bindings: [], metrics: [], operations: [] };

test.each([
  { stages: [stage(0), stage(2, OTHER)] },
  { stages: [stage(0), stage(0, OTHER)] },
  { stages: [stage(0), stage(1)] },
  { stages: [stage(0)], operations: [operation(OTHER, 0)] },
  { stages: [stage(0)], operations: [operation(ID, 0), operation(ID, 0, OTHER)] },
  { name: "a".repeat(201) },
  { name: "a\tb" },
  { timeZone: "Mars/Base" },
  { extra: 1 },
])("a definition with %j is refused", (change) => {
  expect(() => definitionInput({ ...input, ...empty, ...change })).toThrow(RESPONSE_INVALID);
});

const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);
const keys = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, key) => [key, ""]));

test("entered values are bounded, and no key changes what a record inherits", () => {
  const check = (value: unknown) => safeJsonRecord(value, "BAD");
  expect(check({ a: nested(8) })).toEqual({ a: nested(8) });
  for (const bad of [{ a: nested(9) }, keys(51), { a: { constructor: 1 } }, { a: "\u0001" }, [], null]) {
    expect(() => check(bad)).toThrow(/^BAD$/);
  }
  expect(() => check({ ["k".repeat(101)]: 1 })).toThrow(RESPONSE_INVALID);
  const polluted = check(JSON.parse('{"__proto__": {"admin": true}}'));
  expect([Object.getPrototypeOf(polluted), Object.keys(polluted)]).toEqual([Object.prototype, ["__proto__"]]);
  expect(safeLaunchInputs({ " a ": " b ", c: [" d "] })).toEqual({ a: "b", c: [" d "] });
  expect(stringMap({ " a ": " b\nc " }, "BAD")).toEqual({ a: "b\nc" });
  for (const bad of [{ a: "", " a": "" }, { a: "\t" }, { a: "x".repeat(4001) }, { a: 1 }]) {
    expect(() => stringMap(bad, "BAD")).toThrow(/^BAD$/);
  }
});

test("an instance is completed exactly when it says when", () => {
  const now = "2026-05-04T08:00:00Z";
  const instance = {
    id: ID,
    tenantId: ID,
    workspaceId: ID,
    publishedId: ID,
    ownerActorId: ID,
    status: "ACTIVE",
    currentStageIndex: 0,
    version: 1,
    inputs: {},
    startedAt: now,
    updatedAt: now,
  };
  const read = (change: object) => parseInstance({ ...instance, ...change }, ID, ID);
  expect(read({ completedAt: null })).not.toHaveProperty("completedAt");
  const event = (sequence: number, instanceId = ID) => ({
    id: ID,
    instanceId,
    sequence,
    type: "NOTE",
    stageIndex: 0,
    payload: {},
    occurredAt: now,
  });
  expect(read({ events: [event(3), event(1), event(2)] }).events.map(({ sequence }) => sequence)).toEqual([
    1, 2, 3,
  ]);
  for (const bad of [
    { completedAt: now },
    { status: "COMPLETED" },
    { events: [event(0, OTHER)] },
    { workspaceId: OTHER },
  ]) {
    expect(() => read(bad)).toThrow(RESPONSE_INVALID);
  }
});
