/*
 * Drives the realtime observer directly, without a connection or React, and counts its callbacks.
 */
import { realtimeEvent, testId } from "@corvane/client-sdk/realtime/testing/events.ts";
import { expect, test, vi } from "vitest";
import { desensitizationRealtimeObserver } from "./RemoteChanges.ts";

test("only changes for this member in this workspace count, and each return of the connection", () => {
  const onChange = vi.fn();
  const identity = { tenantId: testId(1), actorId: testId(2), workspaceId: testId(3) };
  const observer = desensitizationRealtimeObserver(identity, onChange);
  const event = {
    ...realtimeEvent(),
    eventType: "DesensitizationChanged",
    aggregateType: "desensitization_rules",
    tenantId: identity.tenantId,
    targetUserId: identity.actorId,
    payload: null,
  };
  // A null payload names no workspace, so it counts just as the matching one after it does.
  observer.onEvent(event);
  observer.onEvent({ ...event, payload: { workspaceId: identity.workspaceId } });
  expect(onChange).toHaveBeenCalledTimes(2);
  // Each of these four differs from the accepted event in one field, and the count stays at two.
  observer.onEvent({ ...event, tenantId: testId(9) });
  observer.onEvent({ ...event, targetUserId: testId(9) });
  observer.onEvent({ ...event, payload: { workspaceId: testId(9) } });
  observer.onEvent({ ...event, aggregateType: "skill" });
  expect(onChange).toHaveBeenCalledTimes(2);
  // Only the step from `reconnecting` to `fallback` is a return. Going on to `online` stays
  // connected, so the count ends at three.
  for (const kind of ["reconnecting", "fallback", "online", "reconnecting"] as const)
    observer.onState({ kind });
  expect(onChange).toHaveBeenCalledTimes(3);
});
