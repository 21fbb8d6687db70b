/*
 * Runs the realtime subscriptions against a test host that notes the id of each subscribe request
 * and pushes messages back. Tests address a subscription by its place in `ids`, which is the order
 * in which the requests arrived. Requests arrive asynchronously, so a test that pushes first waits
 * until all its ids are there.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { realtimeEvent, testId } from "@corvane/client-sdk/realtime/testing/events.ts";
import { createTestHost } from "../testing/host.ts";
import { onWorkspaceEvents, REALTIME_RELOAD_INTERVAL_MS } from "./invalidation.ts";
import { subscribeDesktopWorkItem, subscribeDesktopWorkspace } from "./subscriptions.ts";

const workspaceId = testId(1);
const online = { kind: "online", transport: "websocket", attempt: 0 };

function startHost() {
  const ids: string[] = [];
  const unsubscribe = vi.fn();
  const host = createTestHost({
    "realtime:subscribe": ({ subscriptionId }: { subscriptionId: string }) => void ids.push(subscriptionId),
    "realtime:unsubscribe": unsubscribe,
  });
  // The id is looked up at the time of the push, since `ids` is still empty when the host starts.
  const push = (index: number, message: object) =>
    host.push("realtime:message", { workspaceId, subscriptionId: ids[index], ...message });
  const pushEvents = (events: readonly object[]) => host.push("realtime:events", events);
  return { ...host, ids, push, pushEvents, unsubscribe };
}

test("each message reaches only the subscription that it names, until that is stopped", async () => {
  const { ids, push, unsubscribe } = startHost();
  const seen: string[] = [];
  const listener = (name: string) => ({
    workspaceId,
    onEvent: () => seen.push(`${name} event`),
    onGap: () => seen.push(`${name} gap`),
    onState: () => seen.push(`${name} state`),
  });
  // Subscribed first, so the item has index 0 and the workspace index 1.
  const stopItem = subscribeDesktopWorkItem({ ...listener("item"), workItemId: testId(2) });
  onTestFinished(subscribeDesktopWorkspace(listener("all")));
  await vi.waitFor(() => expect(ids).toHaveLength(2));

  // A barrier reaches the listener as a gap.
  push(0, { kind: "snapshot_barrier" });
  push(0, { kind: "state", state: { ...online, cursor: "1" } });
  // Differs from the state before only in its cursor, so it is not reported again.
  push(0, { kind: "state", state: { ...online, cursor: "2" } });
  // A malformed event is dropped without a call to the listener.
  push(0, { kind: "event", event: { malformed: true } });
  stopItem();
  // Stopping twice must send a single unsubscribe request.
  stopItem();
  // Comes after the stop and so reaches nobody, while the same kind of event at index 1 still
  // arrives.
  push(0, { kind: "event", event: realtimeEvent() });
  push(1, { kind: "event", event: realtimeEvent() });
  expect(seen).toEqual(["item gap", "item state", "all event"]);
  await vi.waitFor(() => expect(unsubscribe.mock.calls).toEqual([[{ subscriptionId: ids[0] }]]));
});

test("events that come together reach each of their subscriptions in order, whatever another listener does", async () => {
  const { ids, pushEvents } = startHost();
  const seen: string[] = [];
  const failed = vi.fn<(failure: unknown) => void>();
  // A listener's error is expected here, and must not break off the delivery.
  vi.stubGlobal("reportError", failed);
  onTestFinished(() => void vi.unstubAllGlobals());
  const fail = () => {
    throw new Error("no");
  };
  const listen = (onEvent: (event: { readonly eventType: string }) => void) =>
    onTestFinished(subscribeDesktopWorkspace({ workspaceId, onEvent }));
  // The failing listener comes first, where an escaping error would keep the event from the other
  // two.
  listen(fail);
  listen(({ eventType }) => seen.push(`one ${eventType}`));
  listen(({ eventType }) => seen.push(`two ${eventType}`));
  await vi.waitFor(() => expect(ids).toHaveLength(3));
  // A goes to all three, the malformed event to none, and B only to the third, as `ids.slice(2)`
  // leaves out the first two. The failing listener is thus called once, which makes one report.
  pushEvents([
    { event: realtimeEvent({ eventType: "A" }), subscriptionIds: ids },
    { event: { malformed: true }, subscriptionIds: ids },
    { event: realtimeEvent({ eventType: "B" }), subscriptionIds: ids.slice(2) },
  ]);
  expect(seen).toEqual(["one A", "two A", "two B"]);
  expect(failed).toHaveBeenCalledOnce();
});

test("a refused subscription becomes a degraded state", async () => {
  createTestHost({ "realtime:subscribe": () => Promise.reject(new Error("no")) });
  // Resolves with the first state reported; without one the test would time out.
  const state = await new Promise((onState) =>
    onTestFinished(subscribeDesktopWorkspace({ workspaceId, onEvent: vi.fn(), onState })),
  );
  expect(state).toMatchObject({
    kind: "degraded",
    diagnostic: { code: "DESKTOP_REALTIME_IPC_SUBSCRIBE_FAILED", stage: "ipc" },
  });
});

test("a query reloads once for a burst, and once when the connection comes up after its load", async () => {
  const { ids, push } = startHost();
  const invalidate = vi.fn();
  onTestFinished(onWorkspaceEvents(workspaceId, ["note"])(invalidate));
  await vi.waitFor(() => expect(ids).toHaveLength(1));
  // Faked only once the subscription exists, so that its set-up runs in real time.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Pushes the messages, lets one interval of 120 ms pass and counts the reloads within it.
  // Clearing the count makes each result stand alone.
  const reloadsAfter = (...messages: object[]) => {
    for (const message of messages) push(0, message);
    vi.advanceTimersByTime(REALTIME_RELOAD_INTERVAL_MS);
    const { length } = invalidate.mock.calls;
    invalidate.mockClear();
    return length;
  };

  // An `online` with no interruption before it asks for no reload, and neither does an aggregate
  // type outside the filter.
  expect(reloadsAfter({ kind: "state", state: online })).toBe(0);
  expect(reloadsAfter({ kind: "event", event: realtimeEvent({ aggregateType: "agent" }) })).toBe(0);
  const burst = Array<object>(100).fill({ kind: "event", event: realtimeEvent() });
  // The 17 rounds last 2040 ms. Through the first 16, or 1920 ms, each burst puts the reload off;
  // in the 17th it comes although the events go on.
  const reloads = Array.from({ length: 17 }, () => reloadsAfter(...burst));
  // It may go on for long.
  expect(reloads).toEqual([...Array<number>(16).fill(0), 1]);
  // A new burst waits again, and the quiet interval after it brings the one reload.
  expect([reloadsAfter(...burst), reloadsAfter()]).toEqual([0, 1]);
  const down = { kind: "state", state: { ...online, kind: "reconnecting" } };
  // Going down and coming back within one interval makes a single reload.
  expect(reloadsAfter(down, { kind: "state", state: online })).toBe(1);
});
