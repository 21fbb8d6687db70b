/*
 * Checks, on fake timers, how events are joined into pushes and keep their order around another
 * message.
 */
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { realtimeEvent } from "@corvane/client-sdk/realtime/testing/events.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { joinRealtimeEvents } from "./joinedEvents.ts";

test("events that come together are one push, in order with the other messages", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pushes: unknown[] = [];
  const send = joinRealtimeEvents((_channel, payload) => pushes.push(payload));
  const to = (subscriptionId: string, rest: object) =>
    send({ workspaceId: "w", subscriptionId, ...rest } as DesktopRealtimeMessage);
  // Each of the 5000 events goes to two subscriptions in turn, so 10,000 calls must become one
  // push of 5000 entries.
  const events = Array.from({ length: 5000 }, () => realtimeEvent());
  for (const event of events) {
    to("one", { kind: "event", event });
    to("two", { kind: "event", event });
  }
  const barrier = { workspaceId: "w", subscriptionId: "one", kind: "snapshot_barrier" };
  to("one", { kind: "snapshot_barrier" });
  // This is the very object that was sent first, yet it gets a new entry, because the barrier has
  // emptied the waiting list.
  const [event] = events;
  to("two", { kind: "event", event });
  // The barrier pushed the waiting events and then itself; the last event still waits for its
  // timer.
  expect(pushes).toHaveLength(2);
  vi.runAllTimers();
  expect(pushes).toEqual([
    events.map((each) => ({ event: each, subscriptionIds: ["one", "two"] })),
    barrier,
    [{ event, subscriptionIds: ["two"] }],
  ]);
});
