/*
 * Exercises the realtime endpoints over real connections to a started test workspace: opening with
 * a ticket, refused handshakes, what a member may see, resuming from a cursor, and slow clients.
 * `start` builds the workspace with an extra access module and returns the helpers that the tests
 * share. A socket test fetches a ticket through `openRequest`, sends the result as its first
 * message through `connect`, then appends events and reads the answering frames one by one with
 * `next`. The order matters: a new stream starts at the latest cursor, so events must be appended
 * after `connect` has returned.
 */
import { on, once } from "node:events";
import {
  REALTIME_PROTOCOL_VERSION,
  realtimeCursorRejectionHeader,
} from "@corvane/client-sdk/realtime/protocol.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket, type ClientOptions } from "ws";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { revokeCredentials } from "../login/sessions.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { realtimeAccessRules } from "./access.ts";
import { WRITE_TIMEOUT_MS } from "./eventStream.ts";

/**
 * Subscribing and receiving have separate rules, so both must name the type for a member to be
 * kept out of it altogether.
 */
const ownersOnly = controlPlaneModule({
  name: "owners only",
  provides: [
    provide(realtimeAccessRules, () => ({
      scopes: { group_chat: ({ role }) => role === "OWNER" },
      events: { group_chat: ({ role }) => role === "OWNER" },
    })),
  ],
});

async function start() {
  const started = await startTestWorkspace([ownersOnly]);
  const { plane, client, scope } = started;
  // Pass another identity to open as someone else. The same claims go into the ticket request and
  // the open request, because the stream compares its tenant and user with those of the ticket
  // holder.
  const openRequest = async ({ tenantId, workspaceId, actorId, accessToken } = scope) => {
    const claims = { tenantId, targetUserId: actorId, protocolVersion: REALTIME_PROTOCOL_VERSION };
    const { ticket } = await client.issueRealtimeTicketV1(claims, accessToken);
    return { ticket, ...claims, scopes: [{ type: "workspace", id: workspaceId }] };
  };
  const dial = (options?: ClientOptions) => new WebSocket(`${plane.baseUrl()}/v1/realtime/ws`, options);
  async function connect(request: object) {
    const socket = dial();
    onTestFinished(() => socket.terminate());
    // Attached before the socket opens, so that no early frame is missed. The iterator queues
    // messages until `next` asks for them.
    const messages = on(socket, "message");
    await once(socket, "open");
    socket.send(JSON.stringify(request));
    // Each item is the array of arguments of one "message" event, so the data is its first
    // element.
    const next = async (): Promise<unknown> => JSON.parse(String((await messages.next()).value?.[0]));
    return { socket, next, first: await next() };
  }
  const append = (aggregateType: string, audience: Parameters<typeof appendEvent>[1] = scope, payload = {}) =>
    appendEvent(plane, audience, {
      aggregateType,
      aggregateId: newId(),
      aggregateVersion: 1,
      eventType: "CHANGED",
      payload,
    });
  return { ...started, openRequest, dial, connect, append };
}

test("a ticket opens one connection, in time, to a workspace of its holder", async () => {
  const { openRequest, connect, wait, addMember, addWorkspace, scope, signIn } = await start();
  const verdict = async (request: object) => (await connect(request)).first;
  const request = await openRequest();
  expect(await verdict(request)).toMatchObject({ type: "ready" });
  // Redeeming removed the ticket, so the identical request fails the second time.
  expect(await verdict(request)).toMatchObject({ code: "REALTIME_TICKET_INVALID" });
  const late = await openRequest();
  // Exactly the ticket's lifetime: `redeem` refuses when `expiresAt <= now()`, so the ticket is
  // already too old at 30,000 ms.
  wait(30_000);
  expect(await verdict(late)).toMatchObject({ code: "REALTIME_TICKET_INVALID" });
  const { workspaceId } = await addWorkspace("other");
  // The ticket itself is granted, since its claims name a tenant and a user but no workspace. The
  // refusal comes when the stream checks membership of the workspace it was asked for.
  const intruder = await openRequest({ ...addMember("MEMBER"), workspaceId });
  expect(await verdict(intruder)).toMatchObject({ code: "REALTIME_ACCESS_DENIED" });
  expect(await verdict({ ticket: 7 })).toMatchObject({ code: "REALTIME_FRAME_INVALID" });
  // Here no ticket is issued, so `openRequest` itself rejects and no socket is dialled.
  await expect(openRequest({ ...scope, ...signIn("stranger@example.com") })).rejects.toThrow(
    "REALTIME_TICKET_DENIED",
  );
});

test.each([
  [{ origin: "https://evil.example" }, "403"],
  [{ headers: { Host: "evil.example" } }, "421"],
])("a handshake with %j is refused", async (options, status) => {
  const { dial } = await start();
  // `once` rejects when the socket emits "error", and the message of that error contains the HTTP
  // status.
  await expect(once(dial(options), "open")).rejects.toThrow(status);
});

test("a member receives only what they may see, and nothing once signed out", async () => {
  const { plane, scope, openRequest, connect, append, addMember, addWorkspace } = await start();
  const member = addMember("MEMBER");
  const other = await addWorkspace("other");
  const { socket, next } = await connect(await openRequest(member));
  socket.send(JSON.stringify({ type: "subscribe", scope: { type: "group_chat", id: newId() } }));
  expect(await next()).toMatchObject({ type: "rejected", code: "REALTIME_SCOPE_DENIED" });

  // These four calls run without an await between them, so the stream reads them together. The
  // first three are withheld: by the owners' rule, by the workspace, and by the target user.
  append("group_chat");
  append("note", other);
  append("note", { ...scope, targetUserId: scope.actorId });
  append("agent");
  // The sequence is 1 because numbers are given after filtering, so withheld events leave no gap
  // for the client to see.
  expect(await next()).toMatchObject({ events: [{ aggregateType: "agent", sequence: 1 }] });

  revokeCredentials(plane, member.actorId);
  // The appended event wakes the stream, which checks the login before it reads the log. The
  // client therefore gets the error in place of the event.
  append("agent");
  expect(await next()).toEqual({ type: "error", code: "REALTIME_ACCESS_DENIED" });
});

test("the stream names a cursor that it can't resume from", async () => {
  const { plane, scope, openRequest } = await start();
  // The cursor is tried before the response headers are written, which is why the failure can
  // still be a 409 with its own header.
  const response = await fetch(`${plane.baseUrl()}/v1/realtime/stream`, {
    method: "POST",
    headers: { Authorization: `Bearer ${scope.accessToken}` },
    body: JSON.stringify({ ...(await openRequest()), cursor: "999999" }),
  });
  expect([response.status, response.headers.get(realtimeCursorRejectionHeader)]).toEqual([
    409,
    "REALTIME_CURSOR_EXPIRED",
  ]);
});

test("a client that stops reading is disconnected, and the server buffers one frame for it", async () => {
  const { scope, openRequest, connect, append, wait } = await start();
  const { socket } = await connect(await openRequest());
  socket.pause();
  // The client has already sent its open request, so the first `send` recorded from here on is the
  // server's.
  const send = vi.spyOn(WebSocket.prototype, "send");
  onTestFinished(() => send.mockRestore());
  const payload = { text: "x".repeat(10_000) };
  // About 40 MB in all, while a frame holds at most 25 events, or roughly 250 KB. Staying below 3
  // MB shows that the backlog waits in the log and not in the socket.
  for (let count = 0; count < 4000; count += 1) append("note", scope, payload);
  const serverSocket = await vi.waitUntil(() => send.mock.contexts[0] as WebSocket | undefined);
  await vi.waitUntil(() => serverSocket.bufferedAmount > 0);
  expect(serverSocket.bufferedAmount).toBeLessThan(3_000_000);

  // A stalled write is noticed when something wakes the stream, so each pass moves the time on by
  // the write timeout and then appends an event.
  await vi.waitUntil(() => {
    wait(WRITE_TIMEOUT_MS);
    append("note");
    return serverSocket.readyState === WebSocket.CLOSED;
  });
});
