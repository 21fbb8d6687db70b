import { createClientUuid } from "../../validation/identifiers.ts";
import { payloadString } from "../events.ts";
import {
  diagnoseEventEnvelopeV1,
  realtimeDiagnosticValueType,
  type EventEnvelopeDiagnosis,
  type EventEnvelopeV1,
} from "../realtimeMessage.ts";

export interface RealtimeIdentity {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly userId: string;
}

function foreignField(event: EventEnvelopeV1, { tenantId, workspaceId, userId }: RealtimeIdentity) {
  // An event for the user alone may come from the tenant of their account.
  if (event.targetUserId === undefined && event.tenantId !== tenantId) return "tenantId";
  if ((event.targetUserId ?? userId) !== userId) return "targetUserId";
  return (payloadString(event, "workspaceId") ?? workspaceId) === workspaceId ? undefined : "payload";
}

/** Why the value must not be delivered, if it is malformed or meant for somebody else. */
export function diagnoseEvent(
  value: unknown,
  identity: RealtimeIdentity,
): EventEnvelopeDiagnosis | undefined {
  const malformed = diagnoseEventEnvelopeV1(value);
  if (malformed) return malformed;
  const event = value as EventEnvelopeV1;
  const field = foreignField(event, identity);
  if (!field) return undefined;
  const receivedType = realtimeDiagnosticValueType(event[field]);
  return { field, rule: "identity", receivedType, eventId: event.eventId };
}

/** A gap is reported at an event. This one stands in when none is at hand, and matches the workspace scope. */
export const lostEventsMarker = (
  { tenantId, workspaceId }: RealtimeIdentity,
  cursor: string,
): EventEnvelopeV1 => ({
  eventId: createClientUuid(),
  tenantId,
  aggregateType: "realtime_stream",
  aggregateId: workspaceId,
  aggregateVersion: 0,
  eventType: "REALTIME_EVENTS_LOST",
  occurredAt: new Date().toISOString(),
  cursor,
  payload: { workspaceId },
});
