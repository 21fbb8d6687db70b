/*
 * Runs the desktop hub service against a control plane over loopback TCP and checks what its
 * subscribers receive. Appended events go through the plane and the hub to `publish`, which
 * collects them in one array that each subscription filters by its id. `startDesktop` builds this
 * setup and returns the controls to cut connections, block WebSockets, restart the plane or switch
 * the account. Since delivery is asynchronous, the tests poll with `until` before they assert.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { readdir, writeFile } from "node:fs/promises";
import { createServer, type AddressInfo, type Socket } from "node:net";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { RealtimeWebSocketHubClient } from "@corvane/client-sdk/realtime/hub/hubClient.ts";
import {
  isDesktopRealtimeMessage,
  type DesktopRealtimeMessage,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { createControlPlane } from "../../../platform/control-plane/controlPlane.ts";
import { appendEvent } from "../../../platform/control-plane/events/eventLog.ts";
import { createAccount } from "../../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../../platform/control-plane/login/sessions.ts";
import { controlPlaneModule } from "../../../platform/control-plane/module.ts";
import { realtimeAccessRules } from "../../../platform/control-plane/realtime/access.ts";
import { provide } from "../../../platform/control-plane/services.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import { createEventStreamProxy } from "../../main/realtime/eventStreamProxy.ts";
import { DesktopRealtimeHubService } from "../../main/realtime/hubService.ts";
import { desktopRealtimeWebSocketUrl } from "../../main/realtime/validation.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { createProxyRouter } from "../network/proxiedFetch.ts";
import { NO_PROXY } from "@corvane/web/proxyRules.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { JsonDesktopRealtimeCursorStore } from "./cursorStore.ts";
import { createHostWebSocketFactory } from "./socketRelay.ts";

const until = (condition: () => unknown) => vi.waitUntil(condition, { interval: 2 });

/**
 * Denies every `group_chat` scope, which gives the tests a subscription that the server is sure to
 * reject.
 */
const noChats = controlPlaneModule({
  name: "no chats",
  provides: [provide(realtimeAccessRules, () => ({ scopes: { group_chat: () => false } }))],
});

/** The real hub and a real control plane, behind a port whose connections the test can cut. */
async function startDesktop({ applicationUrl }: { applicationUrl?: string } = {}) {
  const dataRoot = await temporaryFolder();
  const startPlane = () => createControlPlane({ dataRoot, modules: [noChats] });
  let plane = startPlane();
  let isDown = false;
  const connections = new Set<Socket>();
  const front = createServer((connection) => {
    // While the plane is being replaced the port stays open, but each new connection is dropped at
    // once, so none reaches a closed plane.
    if (isDown) return void connection.destroy();
    connections.add(connection.on("close", () => connections.delete(connection)));
    plane.serve(connection);
  }).listen(0, "127.0.0.1");
  await once(front, "listening");
  const baseUrl = `http://127.0.0.1:${(front.address() as AddressInfo).port}`;
  const client = createControlPlaneClient({ baseUrl, surface: "test" });
  const login = (email: string) => openLoginSession(plane, createAccount(plane, email).id);
  let session = login("ann@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, session.accessToken);
  const workspaces = [testWorkspace(workspaceId, { tenantId })];
  // Reads `session` on each call, as `requireSession` does, so a change of account takes effect
  // without rebuilding the service.
  const status = async () => ({
    ...testSignedInState([workspaceId]),
    actorId: session.actorId,
    workspaces,
  });
  const identity = {
    status,
    localStatus: status,
    requireSession: async () => session,
  };
  // The second argument sets the Origin of the handshake. Left out, it is the plane's own address;
  // a test passes a foreign one to make the hub use its fallback.
  const openSocket = createHostWebSocketFactory(
    desktopRealtimeWebSocketUrl(baseUrl),
    applicationUrl ?? baseUrl,
    createProxyRouter(async () => NO_PROXY, true),
  );
  const network = { blocksWebSockets: false };
  const messages: DesktopRealtimeMessage[] = [];
  const hubs: RealtimeWebSocketHubClient[] = [];
  const service = new DesktopRealtimeHubService({
    client,
    identity,
    baseUrl,
    cursorStore: new JsonDesktopRealtimeCursorStore(await temporaryFolder()),
    streams: { stream: createEventStreamProxy(client, identity, baseUrl, fetch) },
    publish: (message) => messages.push(message),
    // The suffixed path is not the realtime endpoint, so the hub can't go online over it, while
    // ordinary requests to the plane still work. The flag is read at each dial and leaves an open
    // socket alone.
    webSocketFactory: (url) => openSocket(network.blocksWebSockets ? `${url}/blocked` : url),
    createHub(options) {
      const hub = new RealtimeWebSocketHubClient({
        ...options,
        // Short delays keep the many reconnects of these tests quick.
        retryDelayMs: () => 2,
        socketProbeIntervalMs: 20,
      });
      hubs.push(hub);
      return hub;
    },
  });
  const cut = () => connections.forEach((connection) => connection.destroy());
  // The service closes first, so that it doesn't reconnect while the server is taken down. Then
  // every message of the test, of whatever kind, must pass the shared validator.
  onTestFinished(async () => {
    await service.close();
    front.close();
    cut();
    await plane.close();
    expect(messages.filter((message) => !isDesktopRealtimeMessage(message))).toEqual([]);
  });

  // One counter serves all aggregate types, so a version is also the event's position among all
  // those appended here.
  let version = 0;
  return {
    service,
    workspaceId,
    network,
    hubs,
    cut,
    plane: () => plane,
    // Looks at the newest hub, since the service creates another one after the last subscriber
    // leaves or the account changes.
    becomes: (kind: string) => until(() => hubs.at(-1)?.state.kind === kind),
    async subscribe(
      scope: RealtimeScope = { type: "workspace", id: workspaceId },
      reportSubscriptionFailure = false,
    ) {
      const subscriptionId = randomUUID();
      await service.subscribe({ workspaceId, subscriptionId, scope, reportSubscriptionFailure });
      const received = <Kind extends DesktopRealtimeMessage["kind"]>(kind: Kind) =>
        messages.filter(
          (each) => each.subscriptionId === subscriptionId && each.kind === kind,
        ) as (DesktopRealtimeMessage & { kind: Kind })[];
      return {
        subscriptionId,
        received,
        versions: () => received("event").map(({ event }) => event.aggregateVersion),
      };
    },
    append: (count = 1, aggregateType = "note", aggregateId: string = workspaceId) =>
      plane.transaction(() => {
        // All events of a call are written in one transaction.
        for (let index = 0; index < count; index += 1) {
          appendEvent(
            plane,
            { tenantId, workspaceId },
            { aggregateType, aggregateId, aggregateVersion: (version += 1), eventType: "CHANGED" },
          );
        }
      }),
    async restartServer() {
      // Set before the cut, or a quick reconnect could reach the plane that is about to close. It
      // is cleared only once the new plane, on the same data folder, is in place.
      isDown = true;
      cut();
      await plane.close();
      plane = startPlane();
      isDown = false;
    },
    signInAsColleague() {
      // The service isn't told of the new session. It has to notice the change by itself at the
      // next subscribe.
      session = login("bob@example.com");
      joinWorkspace(plane, workspaceId, session.actorId, "MEMBER");
    },
  };
}

test("10,000 events arrive once and in order through 50 cuts, restarts and blocked WebSockets", async () => {
  const desktop = await startDesktop();
  const { received, versions } = await desktop.subscribe();
  await desktop.becomes("online");
  for (let round = 0; round < 50; round += 1) {
    desktop.append(100);
    // Waits for the first event of this round at least: round 3 starts after 600 events and goes
    // on at 601. The rest of the hundred may still be on its way when the connection is cut.
    await until(() => received("event").length > round * 200);
    // Takes effect with the cut below, as the hub then has to dial again. Rounds 20 to 34 are
    // blocked.
    desktop.network.blocksWebSockets = round >= 20 && round < 35;
    desktop.append(100);
    // Restarts in rounds 11, 23, 35 and 47; round 23 falls into the blocked stretch.
    if (round % 12 === 11) await desktop.restartServer();
    else desktop.cut();
  }
  await until(() => received("event").length >= 10_000);
  await desktop.becomes("online");
  // 50 rounds of 200 events give versions 1 to 10,000. Comparing the whole list catches a lost,
  // repeated or misplaced event, which the count alone would not.
  expect(versions()).toEqual(Array.from({ length: 10_000 }, (_, index) => index + 1));
  expect(received("gap")).toEqual([]);
  expect(received("state").map(({ state }) => state.kind)).toContain("fallback");
});

test.each([
  ["online", undefined],
  ["fallback", "https://unregistered.example"],
])(
  "when %s, scopes are acknowledged or rejected, and pruned events become a gap",
  async (kind, applicationUrl) => {
    const desktop = await startDesktop(applicationUrl ? { applicationUrl } : {});
    const workspace = await desktop.subscribe();
    await desktop.becomes(kind);
    const workItemId = randomUUID();
    const item = await desktop.subscribe({ type: "work_item", id: workItemId });
    const chat = await desktop.subscribe({ type: "group_chat", id: randomUUID() }, true);
    // The access rule of `noChats` rejects this scope, and the failure is reported because the
    // subscription asked for it.
    await until(() => chat.received("state").at(-1)?.state.reason === "desktop_scope_subscribe_failed");
    expect(item.received("snapshot_barrier")).toHaveLength(1);

    // The cut, the three events and their deletion happen without an await in between, so the hub
    // can't fetch the events before they are gone.
    desktop.cut();
    desktop.append(3);
    desktop.plane().sql.run`DELETE FROM events`;
    await until(() => workspace.received("gap").length === 1);
    // The gap brings a second barrier, because what the subscriber has loaded so far no longer
    // connects to the events that follow.
    expect(item.received("snapshot_barrier")).toHaveLength(2);
    desktop.append();
    desktop.append(1, "work_item", workItemId);
    await until(() => item.versions().length > 0);
    // Versions 1 to 3 were deleted. The workspace sees the note (4) and the work item's event (5),
    // the narrower scope only the latter.
    expect([workspace.versions(), item.versions()]).toEqual([[4, 5], [5]]);
  },
);

test("subscriptions share a connection, and the next one resumes where the last has stopped", async () => {
  const desktop = await startDesktop();
  const { service, workspaceId, hubs } = desktop;
  const request = {
    workspaceId,
    subscriptionId: randomUUID(),
    scope: { type: "workspace", id: workspaceId },
  } as const;
  // Not awaited, so that the repeated id and the unsubscribe both arrive while the first request
  // is still pending. Nobody is left when it settles, and no hub is created.
  const pending = service.subscribe(request);
  const repeated = expect(service.subscribe(request)).rejects.toThrow("DESKTOP_REALTIME_SUBSCRIPTION_EXISTS");
  await Promise.all([service.unsubscribe(request.subscriptionId), pending, repeated]);
  expect(hubs).toHaveLength(0);

  const both = await Promise.all([desktop.subscribe(), desktop.subscribe()]);
  await desktop.becomes("online");
  for (const { subscriptionId } of both) await service.unsubscribe(subscriptionId);
  // Nobody is subscribed now, so these two events can reach the later subscription only if it
  // resumes from the stored cursor.
  desktop.append(2);
  const later = await desktop.subscribe();
  await until(() => later.versions().length === 2);
  // One hub for the two parallel subscriptions and one for the later one.
  expect(hubs).toHaveLength(2);
  await expect(desktop.subscribe({ type: "workspace", id: "other" })).rejects.toThrow(
    "DESKTOP_REALTIME_SCOPE_MISMATCH",
  );
});

test("the next account inherits neither the connection nor the subscriptions of the previous one", async () => {
  const desktop = await startDesktop();
  const previous = await desktop.subscribe();
  const changed = vi.fn();
  await desktop.service.observeOrchestration(desktop.workspaceId, randomUUID(), changed);
  desktop.signInAsColleague();
  const next = await desktop.subscribe();
  // Taken after the switch, so that any later growth would be an event delivered to the previous
  // account's subscription.
  const before = previous.versions();
  await desktop.becomes("online");
  desktop.append();
  // Waits for a note, the default type of `append`, so that an event of another type can't end the
  // wait early.
  await until(() => next.received("event").some(({ event }) => event.aggregateType === "note"));
  expect(desktop.hubs).toHaveLength(2);
  expect(previous.versions()).toEqual(before);
  expect(changed).toHaveBeenLastCalledWith(true);
});

test("the cursor store keeps the last save and ignores a damaged file", async () => {
  const root = await temporaryFolder();
  const store = new JsonDesktopRealtimeCursorStore(root);
  // Started together without waiting for each other: the result must follow the order of the
  // calls, not the order in which the disk finishes.
  await Promise.all([store.save("a", "1"), store.clear("a"), store.save("a", "2")]);
  expect(await store.load("a")).toBe("2");
  await expect(store.save("a", "x".repeat(513))).rejects.toThrow("DESKTOP_REALTIME_CURSOR_INVALID");
  const [file = ""] = await readdir(root);
  // Still valid JSON, but for scope "b". A file whose scope differs from the requested one counts
  // as damaged and yields no cursor.
  await writeFile(path.join(root, file), JSON.stringify({ scope: "b", cursor: "2" }));
  expect(await store.load("a")).toBeUndefined();
});
