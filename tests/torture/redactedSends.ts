/**
 * `npm run node -- tests/torture/redactedSends.ts [SENDS] [SEED]`, on Debian: files with a finding are sent
 * with redaction on while the engine, the host and the connection are cut off, and the workspace is switched,
 * at random moments. No request may hold a byte of a finding, and no working copy may stay behind.
 */
import assert from "node:assert/strict";
import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync, readdirSync } from "node:fs";
import { createServer, request as sendRequest, type IncomingMessage } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { killProcesses, processesWith } from "../support/application.ts";
import { unpackRedactionEngine } from "../support/redactionEngine.ts";
import type { SenderCommand, SenderReport, SenderSettings } from "./redactingSender.ts";

const VICTIMS = ["engine", "host", "connection", "workspace", "nothing"] as const;
/** Keeps the engine busy for long enough to be hit. */
const FILLER = "\nan ordinary line of text".repeat(40_000);
/** Names need models, which would take most of the time to load. */
const types = { person: "off", address: "off", organization: "off" };
const SENDER = path.join(import.meta.dirname, "redactingSender.ts");

/**
 * The seed is printed so that a run's random draws can be repeated. The strike times also depend
 * on measured durations, so they can still differ.
 */
const [count = 200, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${count} sends, seed ${seed}`);
const { below } = createRandom(seed);

await using resources = new AsyncDisposableStack();
const engine = resources.use(unpackRedactionEngine());
const userData = resources.use(mkdtempDisposableSync(path.join(tmpdir(), "corvane-sends-"))).path;
const plane = resources.adopt(await startControlPlane({}), ({ close }) => close());
const session = openLoginSession(plane, createAccount(plane, "ann@example.com").id);
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "torture" });
const workspaces: string[] = [];
for (const slug of ["first", "second"]) {
  const names = { name: slug, slug, workItemPrefix: "AB", avatar: null };
  workspaces.push((await client.createWorkspaceV1(names, session.accessToken)).id);
}
// Both workspaces get the same rules, because a switch can land in the middle of a send.
for (const workspaceId of workspaces) {
  const govern = (request: { operation: "saveContext" | "tenant"; [field: string]: unknown }) =>
    client.manageFileDesensitizationGovernanceV1(workspaceId, request, session.accessToken);
  await govern({ operation: "tenant", expectedVersion: 0, enabled: true, types });
  await govern({ operation: "saveContext", context: { contextId: "session:a", enabled: true } });
}

/** Everything that leaves the desktop passes here, to the control plane or into the uploads. */
const secretOf = (send: number) => `138${String(10_000_000 + send)}`;
const uploads = new Set<string>();
const connections = new Set<Socket>();
let isDown = false;

/**
 * Looks for the numbers `secretOf` makes: send 7 gives 13810000007, which is 1381 and seven
 * digits. Latin-1 maps each byte to one character, so binary bodies can be searched too, and the
 * second reading covers a body that is base64 as a whole.
 */
function requireNoFinding(body: Buffer): void {
  const decoded = [
    body.toString("latin1"),
    Buffer.from(body.toString("latin1"), "base64").toString("latin1"),
  ];
  for (const text of decoded) assert.doesNotMatch(text, /1381\d{7}/, "a finding has left the desktop");
}

/**
 * Forwards a request whose body has already been read, with the host header changed to the
 * plane's. A failed request makes `once` reject, and the caller then drops the client's socket.
 */
async function pass(request: IncomingMessage, body: Buffer) {
  const target = new URL(request.url ?? "/", plane.baseUrl());
  const { method, headers } = request;
  const sent = sendRequest(target, { method, headers: { ...headers, host: target.host } });
  sent.end(body);
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  return { status: response.statusCode ?? 502, headers: response.headers, body: await buffer(response) };
}

const network = createServer((request, response) => {
  void (async () => {
    const body = await buffer(request);
    // Comes before the `isDown` test, so that a request about to be dropped is checked as well.
    requireNoFinding(body);
    if (isDown) return request.socket.destroy();
    if (request.url?.startsWith("/upload/")) {
      // Uploads end here and never reach the plane. In a set, a repeated upload of the same text
      // counts once.
      uploads.add(body.toString("utf8"));
      return response.end();
    }
    const passed = await pass(request, body);
    return response.writeHead(passed.status, passed.headers).end(passed.body);
  })().catch((failure: unknown) => {
    // Only a finding ends the run. Other failures are expected here, since cut connections break
    // requests halfway.
    if (failure instanceof assert.AssertionError) {
      console.error(failure.message);
      process.exit(1);
    }
    request.socket.destroy();
  });
});
network.on("connection", (socket) => {
  connections.add(socket);
  socket.on("close", () => connections.delete(socket));
});
network.listen(0, "127.0.0.1");
// The port is picked by the system, so `settings` can read it only once the server listens.
await once(network, "listening");
resources.defer(() => {
  for (const socket of connections) socket.destroy();
  network.close();
});

const settings: SenderSettings = {
  userData,
  apiUrl: `http://127.0.0.1:${(network.address() as AddressInfo).port}`,
  session,
  workspaceId: workspaces[0] ?? "",
  installation: engine.installation,
};

/**
 * The sender's first message means that it is ready. It is consumed here, or the loop would take
 * it for the outcome of a send.
 */
async function startSender(): Promise<ChildProcess> {
  const sender = fork(SENDER, { stdio: ["ignore", "ignore", "inherit", "ipc"] });
  sender.send(settings);
  await once(sender, "message");
  return sender;
}
let sender = await startSender();
resources.defer(() => void sender.kill("SIGKILL"));
/**
 * Does nothing once the channel is closed, as it is after the host has been killed.
 */
const command = (order: SenderCommand) => sender.connected && sender.send(order);

/**
 * A folder that does not exist yet counts as empty.
 */
const workingCopies = () => {
  const jobs = path.join(userData, "desensitization", "jobs");
  try {
    return readdirSync(jobs);
  } catch {
    return [];
  }
};

/** How long sends take that nothing disturbs, with a warm engine and with one that has to start. */
let [warmMs, coldMs] = [50, 1000];

/** Hits once while the send is under way, and returns how to mend it. */
async function strike(victim: (typeof VICTIMS)[number]): Promise<() => void> {
  // Half of the strikes fall within the warm time and half within the cold one, so both a quick
  // send and an engine still starting get hit. At first that means below 50 ms or below 1000 ms.
  await delay(below(below(2) === 0 ? warmMs : coldMs));
  switch (victim) {
    case "engine":
      killProcesses(processesWith(`${engine.installation.directory}/cli.py`));
      break;
    case "host":
      sender.kill("SIGKILL");
      break;
    case "connection":
      // The connection stays down until the send has ended and the caller mends it, so retries in
      // between fail too.
      isDown = true;
      for (const socket of connections) socket.destroy();
      return () => void (isDown = false);
    case "workspace":
      command({ switchTo: workspaces[1] ?? "" });
      return () => command({ switchTo: workspaces[0] ?? "" });
    case "nothing":
  }
  return () => undefined;
}

const outcomes = new Map<string, number>();
// Victims take turns: send 0 hits the engine, send 1 the host, send 4 nothing, send 5 the engine
// again.
for (let send = 0; send < count; send += 1) {
  const victim = VICTIMS[send % VICTIMS.length] ?? "nothing";
  const startedAt = performance.now();
  const exited = once(sender, "exit");
  // Both listeners are in place before the command goes out, so a quick answer or exit is not
  // missed. A killed host sends no report, hence the race with its exit.
  const ended = Promise.race([
    once(sender, "message").then(([message]) => {
      const tookMs = performance.now() - startedAt;
      // Only undisturbed sends adjust the range: one of 3000 ms leaves `warmMs` at 50 and raises
      // `coldMs` to 3000.
      if (victim === "nothing") [warmMs, coldMs] = [Math.min(warmMs, tookMs), Math.max(coldMs, tookMs)];
      return (message as SenderReport).outcome;
    }),
    exited.then(() => "killed"),
  ]);
  command({ send, text: `call ${secretOf(send)} about order ${send}${FILLER}` });
  const mend = await strike(victim);
  const outcome = await ended;
  mend();
  if (victim === "host") {
    // The send may have ended just before.
    await exited;
    // The new sender must report ready before the check below, which then also covers what the
    // killed host left behind.
    sender = await startSender();
  } else {
    // Waiting for this answer lets the sender finish before the folder is checked, and keeps the
    // answer from being read as the next send's outcome.
    const settled = once(sender, "message");
    command({ settle: true });
    await settled;
  }
  assert.deepEqual(workingCopies(), [], `a working copy stayed behind after ${victim}`);
  const shown = `${victim}: ${outcome}`;
  outcomes.set(shown, (outcomes.get(shown) ?? 0) + 1);
  if ((send + 1) % 20 === 0) console.log(`${send + 1} sent`);
}
for (const [shown, times] of [...outcomes].toSorted(([one], [other]) => one.localeCompare(other)))
  console.log(`${String(times).padStart(4)}  ${shown}`);

/**
 * Every fifth send is left alone, so 200 sends must give at least 40 undisturbed successes.
 */
const unharmed = outcomes.get("nothing: sent") ?? 0;
assert.ok(unharmed >= Math.floor(count / VICTIMS.length), "a send that nothing disturbed has failed");
// The text around the finding must have survived: the opening word, something in the number's
// place, and the order number at the end of the first line.
assert.ok([...uploads].every((text) => /^call .+ about order \d+\n/.test(text)));
sender.kill("SIGKILL");
await once(sender, "exit");
// An engine whose host is gone ends by itself.
for (let tries = 0; processesWith(`${engine.installation.directory}/cli.py`).length > 0; tries += 1) {
  // Allows 100 waits of 100 ms, about ten seconds, for the engine to notice.
  assert.ok(tries < 100, "an engine outlives its host");
  await delay(100);
}
console.log(`${uploads.size} redacted files arrived; nothing else left, and nothing stayed behind.`);
