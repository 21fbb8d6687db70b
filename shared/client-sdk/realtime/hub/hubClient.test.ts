/*
 * Drives the hub client through fake sockets and fake time, and checks event order, gap reports,
 * the heartbeat timeout and reconnecting. startHub brings one connection to the ready state at
 * cursor "5", and each test then plays the server by calling the handlers of a socket. Callbacks
 * write to one log, so the order across events, gaps and drops is checked too.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { realtimeEvent, testId } from "../testing/events.ts";
import { RealtimeWebSocketHubClient } from "./hubClient.ts";
import type { RealtimeWebSocket } from "./transports.ts";

const workspaceId = testId(1);

async function startHub() {
  // Must come before the hub is made, so that its watchdog and pauses run on the fake clock.
  vi.useFakeTimers();
  const sockets: (RealtimeWebSocket & { sent: string[] })[] = [];
  const log: string[] = [];
  const hub = new RealtimeWebSocketHubClient({
    url: "wss://api.example/v1/realtime/ws",
    tenantId: realtimeEvent().tenantId,
    workspaceId,
    userId: testId(2),
    cursorStore: { load: async () => "5", save: async () => undefined, clear: async () => undefined },
    issueTicket: async () => ({ ticket: "t", protocolVersion: "2.0.0", expiresAt: "" }),
    webSocketFactory: () => {
      const sent: string[] = [];
      const handlers = { onopen: null, onmessage: null, onerror: null, onclose: null };
      const socket = {
        ...handlers,
        sent,
        readyState: 1,
        bufferedAmount: 0,
        send: sent.push.bind(sent),
        // Closing reports nothing back, so a close event happens only where a test calls onclose
        // itself.
        close() {},
      };
      sockets.push(socket);
      return socket;
    },
    onState: () => undefined,
    onEvent: ({ sequence }) => log.push(`event ${sequence}`),
    onGap: (_event, expected, actual) => log.push(`gap ${expected}-${actual}`),
    onEventDropped: ({ field, rule }) => log.push(`dropped ${field} ${rule}`),
  });
  onTestFinished(async () => {
    await hub.stop();
    vi.useRealTimers();
  });
  // Frames go to the newest socket, as after a reconnect the older ones no longer count.
  const receive = (frame: object) => sockets.at(-1)?.onmessage?.({ data: JSON.stringify(frame) });
  hub.start();
  // Advancing by zero lets the cursor load and the ticket promise settle, after which the first
  // socket exists.
  await vi.advanceTimersByTimeAsync(0);
  sockets[0]?.onopen?.();
  receive({ type: "ready", connectionId: testId(3), cursor: "5", heartbeatMs: 5000 });
  return { hub, sockets, log, receive };
}

test("malformed, foreign and repeated events are dropped, and each loss is reported as a gap", async () => {
  const { log, receive } = await startHub();
  // The second event repeats number 1 and vanishes silently. The three bad ones use up the numbers
  // 2, 3 and 4, so 5 is expected when 7 arrives, which gives the gap 5-7.
  const events = [
    { sequence: 1 },
    { sequence: 1 },
    { sequence: 2, eventId: "nonsense" },
    { sequence: 3, payload: { workspaceId: testId(9) } },
    { sequence: 4, targetUserId: testId(9) },
    { sequence: 7 },
  ].map((fields) => realtimeEvent(fields));
  receive({ type: "events", events, cursor: "12" });
  expect(log).toEqual([
    "event 1",
    "dropped eventId uuid_v4_v7",
    "gap 2-3",
    "dropped payload identity",
    "gap 3-4",
    "dropped targetUserId identity",
    "gap 4-5",
    "gap 5-7",
    "event 7",
  ]);
});

test("a silent connection is replaced by one that resumes from the last cursor", async () => {
  const { hub, sockets, receive } = await startHub();
  receive({ type: "events", events: [], cursor: "8" });
  // Silence is allowed for 2.5 * 5000 = 12,500 ms, and the first pause takes at most 250 ms, so
  // the second socket exists by 12,750 ms.
  await vi.advanceTimersByTimeAsync(13_000);
  expect(hub.state).toMatchObject({ kind: "reconnecting", diagnostic: { stage: "heartbeat" } });
  sockets[1]?.onopen?.();
  expect(JSON.parse(sockets[1]?.sent[0] ?? "")).toMatchObject({ cursor: "8" });
});

test("after the computer has slept, a connection or a pause between two attempts ends at once", async () => {
  const { hub, sockets } = await startHub();
  hub.reconnect();
  await vi.advanceTimersByTimeAsync(0);
  expect(sockets).toHaveLength(2);
  // An ordinary loss is followed by a pause of at least 125 ms, so no third socket appears until
  // reconnect ends the pause.
  sockets[1]?.onclose?.({ code: 1006, reason: "" });
  await vi.advanceTimersByTimeAsync(0);
  expect(sockets).toHaveLength(2);
  hub.reconnect();
  await vi.advanceTimersByTimeAsync(0);
  expect(sockets).toHaveLength(3);
});
