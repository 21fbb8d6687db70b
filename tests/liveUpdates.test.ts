/*
 * Checks that a notification raised in the control plane, and later the marking of it as read,
 * arrive in the page as realtime messages. The page collects what it receives in a global array,
 * and the test polls that array for names.
 */
import { randomUUID } from "node:crypto";
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { expect } from "vitest";
import { notifier } from "../platform/control-plane/notifications/services.ts";
import { journey } from "./support/journey.ts";

journey("a notification reaches the page over the WebSocket, and so does reading it", async ({ app }) => {
  const workspaceId = app.workspace.id;
  const request = {
    workspaceId,
    subscriptionId: randomUUID(),
    scope: { type: "workspace", id: workspaceId },
  };
  // A page that reloads leaves no subscription behind, or this id would be taken.
  await app.invoke("realtime.subscribe", request);
  await app.page.reload();
  // The listeners must be in place before the second subscribe, or the "online" state could pass
  // unrecorded. The closing 0 gives the evaluation a plain result in place of whatever onEvents
  // returns.
  await app.page.evaluate(`window.seen = [];
    corvaneDesktop.realtime.onMessage((message) => seen.push(message));
    corvaneDesktop.realtime.onEvents((events) =>
      seen.push(...events.map(({ event }) => ({ kind: "event", event })))); 0`);
  await app.invoke("realtime.subscribe", request);
  // Reduces a message to one comparable name: the kind of a state, the event type of an event, and
  // false for anything else.
  const seen = async () =>
    (await app.page.evaluate<DesktopRealtimeMessage[]>("seen")).map((message) =>
      message.kind === "state" ? message.state.kind : message.kind === "event" && message.event.eventType,
    );
  const arrives = (name: string) => expect.poll(seen).toContain(name);
  await arrives("online");

  app.plane
    .service(notifier)
    .notify({ workspaceId, recipientIds: [app.actorId], kind: "MENTION", source: "CHAT", title: "Hi" });
  await arrives("NOTIFICATION_CREATED");
  expect(await app.invoke("inbox.list", workspaceId, { scope: "UNREAD", kind: "ALL" })).toMatchObject({
    items: [{ title: "Hi" }],
  });
  expect(await app.invoke("inbox.markAllRead", workspaceId)).toEqual({ changed: 1, unreadCount: 0 });
  await arrives("NOTIFICATIONS_UPDATED");
});
