/*
 * Tests the inbox service, the outbox of workbench reports and the notification decisions against
 * the control plane that `testDesktops` sets up. Notifications get there in three ways: `notify`
 * calls the plane's own notifier, the outbox sends its reports through the client, and `evaluate`
 * has the decisions announce an answer. The tests then read them back with `inbox.list`.
 * `startInbox` has to save the session before anything else happens, since the inbox and the
 * outbox act for whoever `auth` holds.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test, vi } from "vitest";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import { notifier, type NewNotification } from "../../../platform/control-plane/notifications/services.ts";
import { testDesktops } from "../../main/identity/auth/testing/desktops.ts";
import { notificationDecisions } from "../../main/inbox/decisions.ts";
import { workbenchInboxBearer } from "../../main/inbox/inboxBearer.ts";
import { createDesktopInboxService } from "../../main/inbox/service.ts";
import type { WorkbenchInboxEvent } from "../../main/workbench/ports.ts";
import { WorkbenchInboxEvents } from "./inboxEvents.ts";

const active = { scope: "ACTIVE", kind: "ALL" } as const;

async function startInbox() {
  const { plane, client, network, signIn, start, userData } = await testDesktops();
  const session = signIn("ann@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, session.accessToken);
  const auth = start();
  await auth.saveSession(session);
  const owner = { tenantId, workspaceId, actorId: session.actorId };
  const sent: string[] = [];
  const onFailure = vi.fn();
  // Each call opens the same database file, so a second outbox stands for the one after a restart.
  const openOutbox = () =>
    new WorkbenchInboxEvents(
      path.join(userData, "outbox.sqlite3"),
      async (to, event) => {
        await client.recordWorkbenchNotificationV1(
          to.workspaceId,
          event,
          await workbenchInboxBearer(auth, to),
        );
        // Reached only once the control plane has accepted the event; a failed send leaves no
        // entry in `sent`.
        sent.push(`${event.eventKey} ${event.state}`);
      },
      async (_owner, sessionId) => void sent.push(`without ${sessionId}`),
      onFailure,
    );
  const notify = (title: NewNotification["title"], rest: Partial<NewNotification> = {}) =>
    plane.service(notifier).notify({
      workspaceId,
      recipientIds: [owner.actorId],
      kind: "MENTION",
      source: "CHAT",
      title,
      ...rest,
    });
  const inbox = createDesktopInboxService(client, auth);
  return {
    plane,
    inbox,
    workspaceId,
    owner,
    auth,
    signIn,
    network,
    notify,
    openOutbox,
    sent,
    onFailure,
    client,
    session,
    userData,
  };
}

const titles = ({ items }: { items: readonly { title: string }[] }) => items.map(({ title }) => title);

test("a notification is in the language that its recipient reads, also after a change", async () => {
  const { plane, inbox, workspaceId, notify, session } = await startInbox();
  const korean = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    languages: () => ["ko-KR"],
  });
  await korean.getProfileV1(session.accessToken);
  notify((translate) => translate("common.cancel"), { fallbackLocale: "en-US" });
  expect(titles(await inbox.list(workspaceId, active))).toEqual(["취소"]);
  const { version } = await korean.getProfileV1(session.accessToken);
  await korean.updateUserV1(`"${version}"`, session.actorId, { locale: "ja-JP" }, session.accessToken);
  // Nothing was notified in between: the same notification now reads in Japanese, so its text
  // can't have been fixed when it was sent.
  expect(titles(await inbox.list(workspaceId, active))).toEqual(["キャンセル"]);
});

test("notifications are paged, filtered, read, archived and restored", async () => {
  const { inbox, workspaceId, notify } = await startInbox();
  // The vertical tab is gone from the title when it is listed, and the second call adds nothing
  // because its key is taken.
  notify("a\u000b", { key: "once" });
  notify("again", { key: "once" });
  notify("b", { kind: "SUBSCRIPTION", source: "KNOWLEDGE", completed: true });
  notify("c", { target: { type: "WORK_ITEM", id: crypto.randomUUID() } });
  const first = await inbox.list(workspaceId, active, undefined, 2);
  const second = await inbox.list(workspaceId, active, first.next, 2);
  expect([...titles(first), ...titles(second)].toSorted()).toEqual(["a", "b", "c"]);
  expect([first.unreadCount, second.next]).toEqual([3, undefined]);
  const page = { page: 1, pageSize: 10, unreadOnly: false };
  const ofKnowledge = await inbox.listNotificationsPage(workspaceId, { ...page, source: "KNOWLEDGE" });
  // The source narrows the items but not this count: the one unread work item is "c", which came
  // from the chat.
  expect([titles(ofKnowledge), ofKnowledge.unreadWorkItems]).toEqual([["b"], 1]);

  const ids = [...first.items, ...second.items].filter(({ title }) => title === "c").map(({ id }) => id);
  // The counts follow from three unread notifications. Reading "c" leaves "a" and "b" unread, and
  // archiving what is read takes away "c" without changing that. "b" is completed but unread, so
  // archiving it lowers the count to 1. "c" comes back as read, so the count stays at 1.
  expect(await inbox.markRead(workspaceId, ids)).toEqual({ changed: 1, unreadCount: 2 });
  expect(await inbox.archiveRead(workspaceId)).toEqual({ changed: 1, unreadCount: 2 });
  expect(await inbox.archiveCompleted(workspaceId)).toEqual({ changed: 1, unreadCount: 1 });
  expect(await inbox.restore(workspaceId, ids)).toEqual({ changed: 1, unreadCount: 1 });
  expect(titles(await inbox.list(workspaceId, { ...active, scope: "ARCHIVED" }))).toEqual(["b"]);
  expect(titles(await inbox.list(workspaceId, { ...active, scope: "UNREAD" }))).toEqual(["a"]);

  // The same id twice is refused, not counted once.
  await expect(inbox.archive(workspaceId, [...ids, ...ids])).rejects.toThrow(
    "DESKTOP_INBOX_SELECTION_INVALID",
  );
  await expect(inbox.list(workspaceId, active, undefined, 101)).rejects.toThrow(
    "DESKTOP_INBOX_LIMIT_INVALID",
  );
  await expect(inbox.unreadCount(crypto.randomUUID())).rejects.toThrow(
    "DESKTOP_INBOX_WORKSPACE_SCOPE_DENIED",
  );
});

test("a kind whose channels are off notifies no more", async () => {
  const { inbox, workspaceId, notify } = await startInbox();
  await inbox.updatePreference(workspaceId, "MENTION", "DESKTOP", false);
  const saved = await inbox.updatePreference(workspaceId, "MENTION", "IN_APP", false);
  expect(saved).toMatchObject({
    version: 2,
    enabledChannels: { MENTION: [], EXECUTION: ["DESKTOP", "IN_APP"] },
  });
  notify("muted");
  notify("heard", { kind: "EXECUTION" });
  expect(titles(await inbox.list(workspaceId, active))).toEqual(["heard"]);
});

/**
 * The event key is also the title, so that a listed notification tells which report it came from.
 */
const report = (
  eventKey: string,
  kind: WorkbenchInboxEvent["kind"],
  state: WorkbenchInboxEvent["state"],
) => ({
  sessionId: "session",
  sessionTitle: eventKey,
  kind,
  eventKey,
  state,
});

test("reports recorded offline arrive in order after a restart, and an open request is cancelled", async () => {
  const { inbox, workspaceId, owner, network, openOutbox, sent } = await startInbox();
  const before = openOutbox();
  network.isDown = true;
  before.record(owner, report("ask", "AUTHORIZATION", "PENDING"));
  // The control plane refuses this one for good. The outbox marks it and goes on, so it is missing
  // from `sent` but doesn't hold up "turn".
  before.record(owner, report("refused", "COMPLETION", "PENDING"));
  before.record(owner, report("turn", "COMPLETION", "COMPLETED"));
  before.record(owner, report("turn", "COMPLETION", "COMPLETED"));
  await before.flush(owner);
  expect(sent).toEqual([]);

  network.isDown = false;
  // Opening the file adds a cancellation for "ask", which has no outcome yet. It is the newest row
  // and goes out last, and its delivery also deletes the marker kept for the request. The next
  // outbox thus finds no open request and sends nothing more.
  await openOutbox().flush(owner);
  await openOutbox().flush(owner);
  expect(sent).toEqual(["ask PENDING", "turn COMPLETED", "ask CANCELLED"]);
  const { items, unreadCount } = await inbox.list(workspaceId, active);
  expect(unreadCount).toBe(1);
  expect(items.find(({ title }) => title === "ask")).toMatchObject({
    completed: true,
    context: { state: "CANCELLED" },
  });
});

test("reports wait while somebody else is signed in", async () => {
  const { owner, auth, signIn, openOutbox, sent, onFailure } = await startInbox();
  const outbox = openOutbox();
  await auth.saveSession(signIn("bob@example.com"));
  outbox.record(owner, report("turn", "COMPLETION", "DEGRADED"));
  await outbox.flush(owner);
  // One failure, not two: `record` has already started a drain, and `flush` joins it. The report
  // stays in the file until the owner is back.
  expect(onFailure.mock.calls).toEqual([[new Error("WORKBENCH_OWNER_SCOPE_DENIED")]]);
  await auth.saveSession(signIn("ann@example.com"));
  await outbox.flush(owner);
  expect(sent).toEqual(["turn DEGRADED"]);
});

test("the file keeps no title of a delivered report, nor of a conversation whose deletion waits to be told", async () => {
  const { owner, network, openOutbox, sent, userData } = await startInbox();
  const outbox = openOutbox();
  outbox.record(owner, { ...report("1", "COMPLETION", "COMPLETED"), sessionTitle: "Merger ".repeat(20) });
  await outbox.flush(owner);
  network.isDown = true;
  outbox.record(owner, { ...report("2", "COMPLETION", "COMPLETED"), sessionTitle: "Merger" });
  await outbox.flush(owner);
  outbox.forgetSession(owner, "session");
  // Looks at the raw bytes, because SQLite can leave deleted text in the file unless
  // `secure_delete` overwrites it. Being synchronous, the read also comes before the flush that
  // `forgetSession` has started.
  expect(readFileSync(path.join(userData, "outbox.sqlite3")).includes("Merger")).toBe(false);
  network.isDown = false;
  await outbox.flush(owner);
  // The second report still goes out, now without its title, and before the deletion, which was
  // recorded after it.
  expect(sent).toEqual(["1 COMPLETED", "2 COMPLETED", "without session"]);
});

test("an employee's answer is announced once and an agent's not, and never for another owner", async () => {
  const { inbox, workspaceId, owner, auth, client, session } = await startInbox();
  const { tenantId } = owner;
  const employee = await client.createDigitalEmployeeV1(
    tenantId,
    workspaceId,
    testAgent("Mia"),
    session.accessToken,
  );
  const agent = await client.createAgentV1(tenantId, workspaceId, testAgent("Lint"), session.accessToken);
  const decisions = notificationDecisions(client, auth);
  const evaluate = (workerId: string, as = owner) =>
    decisions.evaluate(workspaceId, as, {
      sessionId: "session",
      sourceSequence: 1,
      workerId,
      locale: "en-US",
    });
  await expect(evaluate(employee.id, { ...owner, actorId: agent.id })).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );
  // The repeated employee has the same session and sequence, so it is the same answer. Three
  // evaluations leave one notification.
  for (const { id } of [employee, employee, agent]) await evaluate(id);
  expect(titles(await inbox.list(workspaceId, active))).toEqual(["Mia has answered you"]);
});
