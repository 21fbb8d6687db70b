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
  const push = (index: number, message: object) =>
    host.push("realtime:message", { workspaceId, subscriptionId: ids[index], ...message });
  return { ...host, ids, push, unsubscribe };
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
  const stopItem = subscribeDesktopWorkItem({ ...listener("item"), workItemId: testId(2) });
  onTestFinished(subscribeDesktopWorkspace(listener("all")));
  await vi.waitFor(() => expect(ids).toHaveLength(2));

  push(0, { kind: "snapshot_barrier" });
  push(0, { kind: "state", state: { ...online, cursor: "1" } });
  push(0, { kind: "state", state: { ...online, cursor: "2" } });
  push(0, { kind: "event", event: { malformed: true } });
  stopItem();
  stopItem();
  push(0, { kind: "event", event: realtimeEvent() });
  push(1, { kind: "event", event: realtimeEvent() });
  expect(seen).toEqual(["item gap", "item state", "all event"]);
  await vi.waitFor(() => expect(unsubscribe.mock.calls).toEqual([[{ subscriptionId: ids[0] }]]));
});

test("a refused subscription becomes a degraded state", async () => {
  createTestHost({ "realtime:subscribe": () => Promise.reject(new Error("no")) });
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
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const reloadsAfter = (...messages: object[]) => {
    invalidate.mockClear();
    for (const message of messages) push(0, message);
    vi.advanceTimersByTime(REALTIME_RELOAD_INTERVAL_MS);
    return invalidate.mock.calls.length;
  };

  expect(reloadsAfter({ kind: "state", state: online })).toBe(0);
  expect(reloadsAfter({ kind: "event", event: realtimeEvent({ aggregateType: "agent" }) })).toBe(0);
  expect(reloadsAfter(...Array<object>(1000).fill({ kind: "event", event: realtimeEvent() }))).toBe(1);
  const down = { kind: "state", state: { ...online, kind: "reconnecting" } };
  expect(reloadsAfter(down, { kind: "state", state: online })).toBe(1);
});
