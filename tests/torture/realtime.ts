/**
 * `npm run node -- tests/torture/realtime.ts`: while 10,000 events are logged, every connection is cut 50
 * times, the control plane restarts and WebSockets are blocked. The window's page must get each event once
 * and in order, and none of another workspace.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { createControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { appendEvent } from "../../platform/control-plane/events/eventLog.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";
import { until } from "../support/workbench.ts";

const ROUNDS = 50;
const BATCH = 100;
/** A client on the fallback tries a WebSocket again only after a minute. */
const RECOVERY_MS = 120_000;

// Resources are released in reverse order of registration: the front, the current plane, the
// application, and last the data folder they use.
await using resources = new AsyncDisposableStack();
const dataRoot = resources.use(mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"))).path;
const app = resources.use(await startSignedInApplication({ dataRoot }));
/**
 * Read before `enterNewWorkspace`, because `app.workspace` is read again afterwards for the
 * workspace the page subscribes to.
 */
const other = app.workspace;
await app.enterNewWorkspace();
const { workspace } = app;

/**
 * The front takes over this port once the application's own plane has closed, so the application
 * keeps one address while planes are replaced behind it.
 */
const { port } = new URL(app.plane.baseUrl());
await app.plane.close();
let plane = createControlPlane({ dataRoot });
resources.defer(() => plane.close());
const network = { isDown: false, blocksWebSockets: false };
const connections = new Set<Socket>();
const cut = () => connections.forEach((connection) => connection.destroy());
const front = createServer((connection) => {
  // Without an error listener, a socket error such as a reset would be thrown and end the run.
  connections.add(connection.on("error", () => {}).on("close", () => connections.delete(connection)));
  connection.once("data", (head) => {
    const isBlocked = network.blocksWebSockets && /^upgrade: websocket/im.test(String(head));
    if (network.isDown || isBlocked) return void connection.destroy();
    // The first chunk was consumed to look for the upgrade header. It is put back while the socket
    // is paused, so that the plane reads the request from its first byte.
    connection.pause().unshift(head);
    plane.serve(connection);
    connection.resume();
  });
}).listen(Number(port), "127.0.0.1");
await once(front, "listening");
resources.defer(() => (front.close(), cut()));

const subscriptionId = randomUUID();
// The application causes events of its own, such as its runtime's.
await app.page.evaluate(`window.seen = [];
  corvaneDesktop.realtime.onMessage((message) =>
    message.subscriptionId === "${subscriptionId}" && seen.push(message));
  corvaneDesktop.realtime.onEvents((events) => {
    for (const { event, subscriptionIds } of events)
      for (const id of subscriptionIds)
        if (id === "${subscriptionId}" && event.aggregateType === "note") seen.push({ kind: "event", event });
  }); 0`);
const scope = { type: "workspace", id: workspace.id };
await app.invoke("realtime.subscribe", { workspaceId: workspace.id, subscriptionId, scope });
const eventCount = () => app.page.evaluate<number>(`seen.filter(({ kind }) => kind === "event").length`);
/**
 * The newest message with a state decides; before the first one arrives the result is false.
 */
const isOnline = () =>
  app.page.evaluate<boolean>(`seen.findLast(({ state }) => state)?.state.kind === "online"`);

let version = 0;
/**
 * Logs one event for the other workspace and 100 for the page's. `version` runs on across batches,
 * while a leaked event would add a second 1 to the final list.
 */
function append(): void {
  const log = ({ id, tenantId }: typeof workspace, aggregateVersion: number) =>
    appendEvent(
      plane,
      { tenantId, workspaceId: id },
      { aggregateType: "note", aggregateId: id, aggregateVersion, eventType: "CHANGED" },
    );
  plane.transaction(() => {
    log(other, 1);
    for (let index = 0; index < BATCH; index += 1) log(workspace, (version += 1));
  });
}

await until("the page is online", isOnline, RECOVERY_MS);
for (let round = 0; round < ROUNDS; round += 1) {
  append();
  // One event of the new batch shows that the stream is alive: in round 1 `version` is 300, so a
  // count of 201 will do. The rest may still be under way.
  await until("events arrive again", async () => (await eventCount()) > version - BATCH, RECOVERY_MS);
  // Set before the cut, so that the reconnects after rounds 20 to 34 already meet the block.
  network.blocksWebSockets = round >= 20 && round < 35;
  append();
  cut();
  // The plane restarts after rounds 11, 23, 35 and 47, the second time while WebSockets are
  // blocked.
  if (round % 12 !== 11) continue;
  // Drops new connections during the swap, so that none is handed to a plane that is closing.
  network.isDown = true;
  await plane.close();
  plane = createControlPlane({ dataRoot });
  network.isDown = false;
}
await until("all events have arrived", async () => (await eventCount()) >= version, RECOVERY_MS);
await until("the page is back on a WebSocket", isOnline, RECOVERY_MS);

const seen = await app.page.evaluate<DesktopRealtimeMessage[]>("seen");
// Two batches in each of 50 rounds make versions 1 to 10,000; a missing, repeated, swapped or
// foreign event breaks the equality.
assert.deepEqual(
  seen.flatMap((message) => (message.kind === "event" ? message.event.aggregateVersion : [])),
  Array.from({ length: version }, (_, index) => index + 1),
);
assert(!seen.some(({ kind }) => kind === "gap"), "a gap was reported");
// Without a fallback state the blocked rounds would have tested nothing.
assert(seen.some((message) => message.kind === "state" && message.state.kind === "fallback"));
console.log(`${version} events arrived once and in order through ${ROUNDS} cuts.`);
