/*
 * Pins down what the validators of realtime messages accept and refuse. One valid event serves as
 * the base, and each refused case changes it just enough to break a rule. The cases also fix the
 * order in which violations are found and the exact limits of lengths and numbers.
 */
import { expect, test } from "vitest";
import {
  diagnoseEventEnvelopeV1,
  isDesktopRealtimeMessage,
  isRealtimeFailureDiagnostic,
} from "./realtimeMessage.ts";

/**
 * The argument becomes the first digit of the third group, where a UUID carries its version.
 */
const uuid = (version: number) => `0b5a7d1c-9d0e-${version}a11-8b22-0123456789ab`;
/**
 * 30 February is deliberate: days up to 31 pass in each month, as do fractional seconds and an
 * offset.
 */
const event = {
  eventId: uuid(4),
  tenantId: uuid(7),
  aggregateType: "execution",
  aggregateId: uuid(7),
  aggregateVersion: 0,
  eventType: "ExecutionChanged",
  occurredAt: "2026-02-30T23:59:59.5+08:00",
  cursor: "c1",
  payload: null,
};

test("an event is diagnosed by its first violation, without the value", () => {
  // Each row holds the value, then the expected field, rule and received type. In the second row
  // both the id and an extra key are wrong, and the extra key is reported because keys are checked
  // before fields.
  const invalidCases = [
    [[event], "event", "object", "array"],
    [{ ...event, eventId: "1", extra: 1 }, "event", "known_fields", "object"],
    [{ ...event, aggregateId: uuid(3) }, "aggregateId", "uuid_v4_v7", "string"],
    [{ ...event, aggregateType: " " }, "aggregateType", "non_empty_string", "string"],
    [{ ...event, payload: undefined }, "payload", "object_or_null", "missing"],
    ...["2026-13-01T00:00:00Z", "2026-01-01 00:00:00Z", "2026-01-01T00:00:00", "2026-01-01T24:00:01Z"].map(
      (occurredAt) => [{ ...event, occurredAt }, "occurredAt", "iso_datetime", "string"],
    ),
  ] as const;
  for (const [value, field, rule, receivedType] of invalidCases) {
    expect(diagnoseEventEnvelopeV1(value)).toMatchObject({ field, rule, receivedType });
  }
  expect(diagnoseEventEnvelopeV1({ ...event, cursor: 1 })).toHaveProperty("eventId", event.eventId);
  expect(diagnoseEventEnvelopeV1(event)).toBeUndefined();
  // The same version 3 id is refused above for an execution.
  const named = { ...event, aggregateType: "cloud_workbench_session", aggregateId: uuid(3) };
  expect(diagnoseEventEnvelopeV1(named)).toBeUndefined();
});

test("a message has the fields of its kind and no other", () => {
  const to = { workspaceId: "any workspace", subscriptionId: uuid(1) };
  const state = { kind: "online", transport: "sse", attempt: 1, reason: "again" };
  const accepted = [
    { ...to, kind: "event", event },
    { ...to, kind: "gap", event, expected: 1, actual: 3 },
    { ...to, kind: "snapshot_barrier" },
    { ...to, kind: "state", state },
  ];
  // A key that doesn't belong to the kind is refused even when its value is undefined, and 513
  // characters are one more than a cursor may have.
  const refused = [
    { ...to, kind: "event" },
    { ...to, kind: "gap", event, expected: 1 },
    { ...to, kind: "snapshot_barrier", event: undefined },
    { ...to, kind: "state", state: { ...state, reason: "a\nb" } },
    { ...to, kind: "state", state: { ...state, cursor: "c".repeat(513) } },
    { ...to, kind: "other" },
    { kind: "snapshot_barrier", workspaceId: "", subscriptionId: uuid(1) },
  ];
  expect(accepted.map(isDesktopRealtimeMessage)).toEqual(accepted.map(() => true));
  expect(refused.map(isDesktopRealtimeMessage)).toEqual(refused.map(() => false));
});

test("a failure is reported with fixed strings and bounded numbers", () => {
  // One hundred characters after the prefix and a close code of 1000 both lie exactly on the
  // limit, so the cases below step over it by one.
  const diagnostic = { code: `RT_${"a".repeat(100)}`, stage: "ipc", transport: "none", closeCode: 1000 };
  expect(isRealtimeFailureDiagnostic(diagnostic)).toBe(true);
  const invalidCases = [
    { code: "RT_" },
    { code: `${diagnostic.code}a` },
    { closeCode: 999 },
    { httpStatus: 600 },
    { message: "no" },
  ];
  for (const invalid of invalidCases)
    expect(isRealtimeFailureDiagnostic({ ...diagnostic, ...invalid })).toBe(false);
});
