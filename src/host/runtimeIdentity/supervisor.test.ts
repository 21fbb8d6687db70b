/*
 * Drives the runtime identity supervisor through whole life cycles against a control plane started
 * in the test process. Requests normally reach that server, but a test can queue faults per action
 * to fail, lose or rewrite them. Timers are collected and run by hand, waiting moves the server's
 * clock, and the number of active leases is a plain variable. Cases then compare three views: the
 * supervisor's snapshot, the server's registry and the recorded requests. Setup already brings a
 * desktop up, so counts of proofs and heartbeats include the ones from that start.
 */
import { randomUUID } from "node:crypto";
import { cpSync, globSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import { RUNNER_PROTOCOL_VERSION } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { executionQueue } from "../../../platform/control-plane/executions/services.ts";
import { testTask } from "../../../platform/control-plane/executions/testing/tasks.ts";
import { controlPlaneModule } from "../../../platform/control-plane/module.ts";
import * as modules from "../../../platform/control-plane/modules.ts";
import { directExecutionDigest } from "../../../platform/control-plane/runtimeIdentity/digests.ts";
import {
  activeLeaseCounters,
  originAssertions,
  runtimeRegistry,
} from "../../../platform/control-plane/runtimeIdentity/services.ts";
import { provide } from "../../../platform/control-plane/services.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { isDesktopRuntimeIdentitySnapshot } from "../../shared/runtimeIdentity/snapshot.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createShellRuntimeIdentity } from "./createRuntimeIdentity.ts";
import { registerTestDesktop, signedInTo } from "./testing/registeredDesktop.ts";

/**
 * A fault stands in for one request. It may call send to let the real request through and then
 * change or drop the answer.
 */
type Fault = (send: () => Promise<Response>, init: RequestInit) => Promise<Response>;

const unreachable: Fault = () => Promise.reject(new TypeError("fetch failed"));
/**
 * The server has handled the request by the time the client sees a network error, unlike with an
 * unreachable server, where nothing has happened.
 */
const responseLost: Fault = (send, init) => send().then(() => unreachable(send, init));
/**
 * Answers without calling send, so the server never sees the request.
 */
const conflict: Fault = async () => Response.json({ code: "STALE" }, { status: 409 });
const DIGEST = "a".repeat(64);

/** The supervisor with its real stores and client against the local control plane; timers fire on demand. */
async function setUp(options: Parameters<typeof registerTestDesktop>[2] = {}) {
  // Both members are read at the time of use, so a test can change them after the server has
  // started. Lowering the count in onWait imitates work that finishes while a drain is waiting.
  const leases = { active: 0, onWait: () => {} };
  const counter = controlPlaneModule({
    name: "testLeases",
    provides: [provide(activeLeaseCounters, () => () => leases.active)],
  });
  const server = await startTestWorkspace([...Object.values(modules), counter]);
  const faults: Record<string, Fault[]> = {};
  const requests: { action: string; body: Record<string, unknown> }[] = [];
  // The stored object is also the timer's handle, so cancelling removes exactly that entry.
  const timers = new Set<{ callback: () => void; delayMs: number }>();
  // A second call starts another supervisor on the same server. Faults, recorded requests and
  // timers are shared with the first one, and the options given here win over those of the setup.
  const start = (more: typeof options = {}) =>
    registerTestDesktop(server.plane, server.scope, {
      fetch: (url, init) => {
        // Names a request by the last word of its path, after removing a trailing id. A URL ending
        // in "challenges/" and a 36-character id counts as "challenges".
        const action = /[a-z-]+$/.exec(url.replace(/\/[0-9a-f-]{36}$/, ""))![0];
        // Recorded before a fault is applied, so failed attempts are counted too.
        requests.push({ action, body: JSON.parse((init.body as string | undefined) ?? "{}") });
        const send = () => fetch(url, init);
        // Each request takes one fault from the front of its action's list. Once the list is
        // empty, requests go to the server.
        return faults[action]?.shift()?.(send, init) ?? send();
      },
      // A set keeps insertion order, so the last element is the timer just added, and it is
      // returned as the handle.
      schedule: (callback, delayMs) => [...timers.add({ callback, delayMs })].at(-1),
      cancelScheduled: (timer) => timers.delete(timer as never),
      // No real time passes. The clock moves by the delay, so a loop that polls until a deadline
      // still reaches it.
      wait: async (delayMs) => {
        server.wait(delayMs);
        leases.onWait();
      },
      ...options,
      ...more,
    });
  const desktop = await start();
  // Runs the oldest timer, removing it first as a real one-shot timer would be. The callback
  // returns nothing to wait for, so the snapshot from the storage check serves as the outcome. It
  // needs at least one pending timer.
  const fire = () => {
    const [timer] = timers;
    timers.delete(timer!);
    timer!.callback();
    return desktop.identity.checkStorage();
  };
  return {
    ...server,
    ...desktop,
    leases,
    faults,
    start,
    fire,
    first: desktop.identity.snapshot(),
    registry: server.plane.service(runtimeRegistry),
    sent: (action: string) => requests.filter((request) => request.action === action).map(({ body }) => body),
    delays: () => [...timers].map(({ delayMs }) => delayMs),
    recordFile: () => globSync(`${desktop.root}/registrations-local/*.json`)[0]!,
  };
}

test("a signed-in desktop becomes ready, stays so by heartbeats and drains on quit", async () => {
  const { identity, first, registry, fire, delays, sent, wait, state, store } = await setUp();
  expect(first).toMatchObject({ state: "READY", readiness: "READY", credentialGeneration: 1 });
  expect(isDesktopRuntimeIdentitySnapshot(first)).toBe(true);
  // The server's clock moves but no timer fires, so the heartbeat is overdue and the server counts
  // the runtime as offline. The next heartbeat restores it without a new proof.
  wait(91_000);
  expect(registry.latest(first.logicalRuntimeId!)?.readiness).toBe("OFFLINE");
  await fire();
  expect(registry.latest(first.logicalRuntimeId!)).toMatchObject({ readiness: "READY", availableSlots: 4 });
  const save = vi.spyOn(store, "save");
  await identity.reconcile(state);
  expect(save).not.toHaveBeenCalled();
  // The two heartbeats are the one from the start and the one fired above, so reconciling a
  // healthy registration sends neither a proof nor a heartbeat.
  expect([sent("prove").length, sent("registration-heartbeats").length, delays()]).toEqual([1, 2, [30_000]]);

  const states: string[] = [];
  // This listener throws when called. The one after it must still receive the states, and quitting
  // must still succeed.
  identity.subscribe(() => expect.unreachable());
  identity.subscribe((snapshot) => states.push(snapshot.state));
  expect(await identity.prepareForQuit()).toEqual({
    state: "STOPPED",
    platform: "macos",
    processBootId: first.processBootId,
  });
  expect([states[0], delays(), registry.find(first.registrationId!)?.readiness]).toEqual([
    "DRAINING",
    [],
    "DRAINED",
  ]);

  const again = await identity.reconcile(state);
  expect(again).toMatchObject({ state: "READY", logicalRuntimeId: first.logicalRuntimeId });
  // The logical runtime survives a quit, while the boot id is new for each run.
  expect(again.processBootId).not.toBe(first.processBootId);
});

test("failed heartbeats back off; a lost response or one conflict is no failure", async () => {
  const { faults, fire, delays } = await setUp();
  // Five requests fail outright, then one is handled but its answer is lost, and one is refused
  // without reaching the server.
  faults["registration-heartbeats"] = [...Array<Fault>(5).fill(unreachable), responseLost, conflict];
  // The delay grows from 1 to 3, 10 and 30 seconds and then stays at 30.
  for (const delay of [1000, 3000, 10_000, 30_000, 30_000]) {
    expect(await fire()).toMatchObject({ state: "DEGRADED", failureCode: "RUNTIME_IDENTITY_NETWORK_FAILED" });
    expect(delays()).toEqual([delay]);
  }
  expect([(await fire()).state, (await fire()).state]).toEqual(["READY", "READY"]);
  // After the successes the delay begins at one second again. Two conflicts in a row do count as a
  // failure, and then no further heartbeat is scheduled.
  faults["registration-heartbeats"] = [unreachable, conflict, conflict];
  await fire();
  expect(delays()).toEqual([1000]);
  expect(await fire()).toMatchObject({ state: "DEGRADED", failureCode: "STALE" });
  expect(delays()).toEqual([]);
});

test("a registration that the server has lost is proved anew, and a lost proof re-keys it", async () => {
  const { first, registry, faults, fire } = await setUp();
  registry.remove(first.logicalRuntimeId!);
  // The server accepts the proof, but its credential never reaches the desktop. The desktop must
  // prove itself again, which explains generation 2 below.
  faults["prove"] = [responseLost];
  const renewed = await fire();
  expect(renewed).toMatchObject({ state: "READY", credentialGeneration: 2 });
  expect(renewed.processBootId).not.toBe(first.processBootId);
});

test("of two computers with the same data one gives way, and returns later", async () => {
  const { identity, root, start, state, sent, wait } = await setUp();
  const takeOver = async () => {
    const copied = await temporaryFolder();
    // The copy has the same installation and key files but no registration, so it must prove
    // itself and takes the registration from the first desktop.
    cpSync(root, copied, { recursive: true, filter: (file) => !file.includes("registrations-local") });
    const copy = await start({ root: copied });
    expect(copy.identity.snapshot().state).toBe("READY");
  };
  // Reconciles twice and judges the second result, since the first call may still be dealing with
  // the loss.
  const reconcile = async () => {
    await identity.reconcile(state);
    return identity.reconcile(state);
  };
  await takeOver();
  expect(await reconcile()).toMatchObject({ state: "READY" });
  await takeOver();
  // Counted after the copy has started, because the copy's proofs are in the same record. The
  // number must then stand still while the first desktop gives way.
  const proofs = sent("prove").length;
  for (let times = 0; times < 3; times += 1) {
    expect(await reconcile()).toMatchObject({ failureCode: "RUNTIME_REGISTRATION_TAKEN_OVER" });
  }
  expect(sent("prove")).toHaveLength(proofs);
  // Five minutes later on the test clock the desktop may claim the registration again.
  wait(5 * 60_000);
  expect(await reconcile()).toMatchObject({ state: "READY" });
});

test("without a confirmed policy the desktop offers no capacity and signs nothing", async () => {
  const { identity, state, scope, faults, fire, sent } = await setUp();
  // A single failed policy request is enough. The last reconcile finds no fault left, gets the
  // real policy and is ready again.
  faults["execution-location-policy"] = [unreachable];
  expect((await identity.reconcile(state)).state).toBe("DEGRADED");
  expect(await fire()).toMatchObject({
    readiness: "READY",
    failureCode: "EXECUTION_LOCATION_POLICY_UNAVAILABLE",
  });
  // The heartbeat goes on, so the registration stays alive, but it announces no free slots and so
  // invites no work.
  expect(sent("registration-heartbeats").at(-1)).toMatchObject({ availableSlots: 0 });
  await expect(identity.withOriginAssertion(scope.workspaceId, DIGEST, vi.fn())).rejects.toThrow(
    "V2_DISABLED",
  );
  await expect(identity.executionLocationRollout(scope.workspaceId)).rejects.toThrow("POLICY_UNAVAILABLE");
  expect((await identity.reconcile(state)).state).toBe("READY");
});

test("a policy without requester V2 drains the registration and keeps the rollout", async () => {
  const { identity, state, scope, faults, first, registry } = await setUp();
  // Changes one flag in the server's real answer, so the rest of the policy stays valid.
  faults["execution-location-policy"] = [
    async (send) =>
      new Response(
        (await (await send()).text()).replace('"macosDesktopV2Ready":true', '"macosDesktopV2Ready":false'),
      ),
  ];
  expect(await identity.reconcile(state)).toMatchObject({ state: "STOPPED", workspaceId: scope.workspaceId });
  expect(registry.find(first.registrationId!)?.readiness).toBe("DRAINED");
  // The rollout can still be read after the registration has been drained, with the flag that
  // caused the drain.
  expect(identity.currentExecutionLocationRollout(scope.workspaceId)?.macosDesktopV2Ready).toBe(false);
});

test("a drain waits for active leases with zero-slot heartbeats", async () => {
  const { identity, leases, sent } = await setUp();
  leases.active = 3;
  // Each wait ends one lease, so the count goes 3, 2, 1, 0.
  leases.onWait = () => void (leases.active -= 1);
  expect((await identity.prepareForSessionEnd()).state).toBe("STOPPED");
  // The first heartbeat, with four slots, belongs to the start. The three with none were sent
  // while 3, 2 and 1 leases were left, so no new work is drawn in during the drain.
  expect(sent("registration-heartbeats").map((body) => body["availableSlots"])).toEqual([4, 0, 0, 0]);
});

test("a drain that times out revokes nothing, blocks a workspace switch and is resumed later", async () => {
  const { identity, leases, sent, state, first, addWorkspace } = await setUp();
  // This lease never ends by itself, so the drain runs into its time limit. The desktop must then
  // stay with the first workspace.
  leases.active = 1;
  expect(await identity.reconcile(signedInTo(await addWorkspace("other")))).toMatchObject({
    state: "DEGRADED",
    workspaceId: first.workspaceId,
    failureCode: "RUNTIME_REGISTRATION_DRAIN_TIMEOUT",
  });
  // Going back to the first workspace does not cancel the drain. It is still pending, with no
  // second proof and no forced revocation.
  expect((await identity.reconcile(state)).state).toBe("DRAINING");
  expect([sent("prove").length, sent("force-revoke").length]).toEqual([1, 0]);
  leases.active = 0;
  const resumed = await identity.reconcile(state);
  expect(resumed.state).toBe("READY");
  // The drained registration is finished for good, so readiness comes with a new registration id.
  expect(resumed.registrationId).not.toBe(first.registrationId);
});

test("a server that hangs cannot stretch the drain window", async () => {
  const { identity, faults, fire } = await setUp();
  const reached = Promise.withResolvers<void>();
  // The answer never comes. The promise above resolves when the request arrives, so the timer is
  // not fired before the drain has really begun.
  faults["drain"] = [() => new Promise(() => reached.resolve())];
  const stop = identity.prepareForQuit();
  await reached.promise;
  // Firing the pending timer must end the drain even though its request is still open.
  await fire();
  expect((await stop).failureCode).toBe("RUNTIME_REGISTRATION_DRAIN_TIMEOUT");
});

test("after a crash the earlier boot's registration must end before a new proof", async () => {
  const { start, root, leases, first, sent, registry } = await setUp();
  leases.active = 1;
  // Starting again on the same folder without quitting the first supervisor imitates a crash,
  // since the server still holds the earlier registration.
  const { identity, state } = await start({ root });
  const failureCode = "RUNTIME_REGISTRATION_PREVIOUS_BOOT_ACTIVE_LEASES";
  expect(identity.snapshot()).toMatchObject({ state: "FAILED", failureCode });
  expect(await identity.reconcile(state)).toMatchObject({ state: "DEGRADED", failureCode });
  // That one heartbeat came from the first boot. The new boot sends none while the earlier
  // registration still has a lease.
  expect(sent("registration-heartbeats")).toHaveLength(1);
  leases.active = 0;
  expect(await identity.reconcile(state)).toMatchObject({
    state: "READY",
    logicalRuntimeId: first.logicalRuntimeId,
  });
  // The old registration was ended in an orderly way before the new proof, and the logical runtime
  // is the same.
  expect(registry.find(first.registrationId!)?.readiness).toBe("DRAINED");
});

test("after a crash, its work goes on at once, and the earlier worker can report nothing more", async () => {
  const { plane, scope, store, root, start } = await setUp();
  const queue = plane.service(executionQueue);
  // The lease count used by the supervisor comes from the test's variable, which stays at zero
  // here. The restart is therefore not held up, although the queue does have a lease out.
  const { id } = queue.enqueue({ ...scope, locale: "en-US" }, testTask("Count"));
  const runner = createOperationClient(runnerOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const claim = async () => {
    // Reads the stored registration on each call, so a claim made after the restart uses the new
    // credential, while the earlier result keeps the old one.
    const registration = (await store.load(scope))!;
    const { tenantId, logicalRuntimeId, registrationId } = registration.summary;
    const as = [tenantId, logicalRuntimeId, registrationId, registration.useCredential(String)] as const;
    const request = { protocolVersion: RUNNER_PROTOCOL_VERSION, waitMs: 0, heldLeaseIds: [] };
    return { as, lease: (await runner.claimExecutionLeaseV2(...as, request)).assignment! };
  };
  const { as, lease } = await claim();
  expect((await start({ root })).identity.snapshot().state).toBe("READY");
  // The same task is handed out again right after the restart, without waiting for the earlier
  // lease to run out.
  expect((await claim()).lease.attemptId).toBe(id);
  const answer = {
    ...lease,
    sequence: 1,
    messages: [],
    outcome: { type: "SUCCEEDED", response: "3" },
  } as const;
  // The answer is complete and reports success, but it comes with the earlier registration's
  // credentials. It is refused, and the task stays leased to the new worker.
  await expect(runner.reportExecutionStatusV2(...as, id, answer)).rejects.toThrow("RUNTIME_REGISTRATION");
  expect(queue.find(id)?.state).toBe("LEASED");
});

test("another account leaves the registration alone, and signing back in resumes it", async () => {
  const { identity, scope, state, first, addMember, sent } = await setUp();
  const { accessToken } = scope;
  const member = addMember("VIEWER");
  // The access token and the signed-in state are switched together, as they would be for a real
  // change of account.
  scope.accessToken = member.accessToken;
  expect((await identity.reconcile(signedInTo(member))).state).toBe("READY");
  scope.accessToken = accessToken;
  expect(await identity.reconcile(state)).toMatchObject({
    state: "READY",
    registrationId: first.registrationId,
  });
  // One proof for each of the two accounts. Coming back needs no third, and nothing was drained on
  // the way.
  expect([sent("prove").length, sent("drain").length]).toEqual([2, 0]);
});

test("a background workspace retires only when idle; a revocation ends it at once", async () => {
  const { identity, leases, state } = await setUp();
  leases.active = 1;
  expect([await identity.retireIfIdle(), identity.snapshot().state]).toEqual([false, "READY"]);
  leases.active = 0;
  // The callback agrees the first time and refuses after that. The result is false, so retiring
  // asks again after its first check and still stops if the answer has changed.
  expect(await identity.retireIfIdle(vi.fn(() => false).mockReturnValueOnce(true))).toBe(false);
  expect([await identity.retireIfIdle(), identity.snapshot().state]).toEqual([true, "STOPPED"]);
  await identity.reconcile(state);
  // Unlike retiring, this does not depend on the workspace being idle.
  expect(await identity.forceRevoke("DEVICE_LOST")).toMatchObject({ state: "STOPPED", readiness: "REVOKED" });
});

test.each<[string, (stored: string) => string]>([
  ["is cut off", (stored) => stored.slice(0, 40)],
  ["has an unknown readiness", (stored) => stored.replace('"READY"', '"FINE"')],
  ["has no registration time", (stored) => stored.replace(/"registeredAt":"[^"]*",/, "")],
  ["names another actor", (stored) => stored.replace(/"actorId":"[^"]*"/, `"actorId":"${randomUUID()}"`)],
])("a record that %s is repaired once no lease is active", async (_damage, damage) => {
  const { identity, state, first, leases, recordFile, root } = await setUp();
  // A healthy record must not be repaired, since that would give up a working registration.
  await expect(identity.repair(state)).rejects.toThrow("RUNTIME_IDENTITY_REPAIR_NOT_REQUIRED");
  writeFileSync(recordFile(), damage(readFileSync(recordFile(), "utf8")));
  expect((await identity.checkStorage()).state).toBe("DEGRADED");
  leases.active = 1;
  // While a lease is active, the repair is refused. It succeeds once the lease has ended and keeps
  // the logical runtime.
  await expect(identity.repair(state)).rejects.toThrow("RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES");
  leases.active = 0;
  expect(await identity.repair(state)).toMatchObject({
    state: "READY",
    logicalRuntimeId: first.logicalRuntimeId,
  });
  // The damaged record is kept under another name, and exactly one such file is left.
  expect(globSync(`${root}/registrations-local/*.corrupt`)).toHaveLength(1);
});

test.each([
  ["the key file is cut off", "keys/*.json", '{"schemaVersion":1', 1],
  ["the installation file is empty", "installation.local.json", "", 2],
  ["the installation file has no id", "installation.local.json", '{"version":1}', 2],
])(
  "when %s, only a repair replaces it, once no lease is active",
  async (_damage, file, content, movedAside) => {
    const { identity, state, first, leases, root, client, scope } = await setUp();
    writeFileSync(globSync(`${root}/${file}`)[0]!, content);
    expect((await identity.refreshRuntimeMetadata()).state).toBe("DEGRADED");
    leases.active = 1;
    await expect(identity.repair(state)).rejects.toThrow("RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES");
    // The refused repair must not have moved anything yet.
    expect(globSync(`${root}/**/*.corrupt`)).toEqual([]);
    leases.active = 0;
    expect((await identity.repair(state)).state).toBe("READY");
    expect(globSync(`${root}/**/*.corrupt`)).toHaveLength(movedAside);
    // The repair also ends the earlier registration on the server, so it does not linger beside
    // the new one.
    expect((await client.registrationSnapshot(scope, first.registrationId!)).readiness).toBe("DRAINED");
  },
);

test("a deleted record shows at once, and the next reconcile proves anew", async () => {
  const { identity, state, recordFile, delays } = await setUp();
  rmSync(recordFile());
  expect(await identity.checkStorage()).toMatchObject({
    state: "FAILED",
    failureCode: "DESKTOP_RUNTIME_IDENTITY_NOT_READY",
  });
  // With the record gone there is no credential to send, so no heartbeat stays scheduled.
  expect(delays()).toEqual([]);
  expect((await identity.reconcile(state)).state).toBe("READY");
});

test("the lent credential authenticates the runtime, and only while the callback runs", async () => {
  const { identity, scope, registry, first } = await setUp();
  const lent = await identity.withDaemonRegistration(scope.workspaceId, (registration) => {
    const runtime = registration.useCredential((secret) =>
      registry.authenticate(registration.registrationId, secret),
    );
    expect(runtime.logicalRuntimeId).toBe(first.logicalRuntimeId);
    // Handed out of the callback on purpose, to show below that it no longer gives up its
    // credential once the callback has ended.
    return registration;
  });
  expect(() => lent.useCredential(String)).toThrow("DESKTOP_RUNTIME_IDENTITY_NOT_READY");
  // A workspace other than the registered one gets no credential.
  await expect(identity.withDaemonRegistration(randomUUID(), vi.fn())).rejects.toThrow(
    "HANDOFF_SCOPE_INVALID",
  );
});

test("a challenge for another tenant is never signed", async () => {
  const { identity, scope, faults, sent } = await setUp();
  // The challenge is genuine apart from the tenant id, so the refusal must come from comparing it
  // with the desktop's own scope.
  faults["challenges"] = [
    async (send) => new Response((await (await send()).text()).replaceAll(scope.tenantId, randomUUID())),
  ];
  await expect(identity.withOriginAssertion(scope.workspaceId, DIGEST, vi.fn())).rejects.toThrow(
    "DESKTOP_ORIGIN_CHALLENGE_INVALID",
  );
  // The request that would carry the signature was never sent.
  expect(sent("desktop-execution-origin-assertions")).toEqual([]);
});

test("a direct execution is retried unchanged, under an assertion over the body that is sent", async () => {
  const { identity, scope, plane, faults, sent, first } = await setUp();
  const id = randomUUID();
  // Stands in for the server's endpoint but uses its real assertion service, with a digest
  // computed from the body that arrived.
  const accept: Fault = async (_send, init) => {
    const body = JSON.parse(init.body as string);
    plane.service(originAssertions).consume(scope, body.originAssertion, directExecutionDigest(body));
    const createdAt = "2026-05-04T08:00:00Z";
    return Response.json({
      id: { value: id },
      tenantId: scope.tenantId,
      state: "QUEUED",
      priority: 0,
      fencingToken: 0,
      version: 1,
      createdAt,
    });
  };
  faults["executions"] = [unreachable, accept];
  // The spaces around the text matter: if the assertion covered a differently trimmed text than
  // the one sent, the digests would differ.
  const request = { taskBrief: " Fix the build ", timeoutMs: 1500 };
  expect(
    await identity.enqueueDirect({ workerId: randomUUID(), idempotencyKey: "request-1", request }),
  ).toMatchObject({
    id,
    effectiveLogicalRuntimeId: first.logicalRuntimeId,
  });
  // Both attempts have equal bodies, including the assertion and the idempotency key, so the retry
  // is the same request and not a second one.
  expect(sent("executions")[1]).toEqual(sent("executions")[0]);
});

test.each([
  [{}, { state: "READY" }],
  [
    { requesterV2RuntimeAvailable: false },
    { state: "FAILED", failureCode: "DESKTOP_V2_AGENTIC_NODE_UNVERIFIED" },
  ],
  [{ platform: "linux" }, { state: "DEGRADED", failureCode: "RUNTIME_IDENTITY_PLATFORM_UNSUPPORTED" }],
])("the factory with %j ends in %j", async (options, expected) => {
  const { plane, scope, wait, signIn } = await startTestWorkspace();
  // Sets the server's clock to the present, because the factory is given no test clock.
  wait(Date.now() - plane.now());
  const { accessToken } = signIn("owner@example.com");
  const identity = createShellRuntimeIdentity({
    userData: await temporaryFolder(),
    baseUrl: plane.baseUrl(),
    accessTokens: { load: async () => accessToken },
    platform: "win32",
    runnerVersion: "1.2.3",
    agenticRuntimePath: "/opt/agent",
    agenticModels: ["b", "a", "b"],
    displayName: "\u0007 \n",
    availableSlots: () => 7,
    requesterV2RuntimeAvailable: true,
    ...options,
  });
  expect(await identity.reconcile(signedInTo(scope))).toMatchObject(expected);
  // The factory cleans up what it announces: a name of just control characters and blanks falls
  // back to a default, and the models "b", "a", "b" become "a", "b".
  const announced = {
    displayName: "Corvane Desktop",
    platformCode: "WINDOWS",
    availableSlots: 7,
    tools: [{ version: "1.2.3", models: ["a", "b"] }],
  };
  // In the two failing cases, the server must not have received any registration.
  expect(plane.service(runtimeRegistry).list(scope.workspaceId)).toMatchObject(
    expected.state === "READY" ? [announced] : [],
  );
  // Stops the supervisor, so the ready case leaves no heartbeat running after the test.
  await identity.prepareForQuit();
});
