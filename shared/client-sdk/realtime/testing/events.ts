/*
 * Builds valid events for tests from fixed defaults, so a test names only the fields it is about.
 */
import type { EventEnvelopeV1 } from "../realtimeMessage.ts";

/** A version 7 UUID that ends in the number. */
export const testId = (number: number): string =>
  `0190a000-0000-7000-8000-${String(number).padStart(12, "0")}`;

/**
 * Given fields are spread last and replace the defaults.
 */
export const realtimeEvent = (fields: Partial<EventEnvelopeV1> = {}): EventEnvelopeV1 => ({
  eventId: testId(900),
  tenantId: testId(901),
  aggregateType: "note",
  aggregateId: testId(902),
  aggregateVersion: 1,
  eventType: "NOTE_CHANGED",
  occurredAt: "2026-05-04T08:00:00.000Z",
  cursor: "1",
  payload: null,
  ...fields,
});
