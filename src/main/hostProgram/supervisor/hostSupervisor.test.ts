/*
 * Drives a supervisor built on fakes: a test changes the fake server or the worker port, moves the
 * fake clock, and then reads health, logged events and the calls that reached the port. Retry
 * waits, health checks and the end of an open circuit all hang on that clock, so a reconcile that
 * has to wait for a retry is started without await and the clock is advanced afterwards. The cases
 * cover start, recovery, retries, permanent failures, drains, updates and the origin gate.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import {
  fakeContext,
  LEGACY_ROLLOUT,
  lentRegistration,
  REQUESTER_ROLLOUT,
  useFakeClock,
} from "../testing/fakes.ts";

const state = testSignedInState(["w1", "w2"]);
/**
 * Adds up to 5250 ms, the sum of the default retry delays in the options. Once it has passed, the
 * fourth and last attempt has run.
 */
const ALL_RETRIES_MS = 250 + 1000 + 4000;
const advance = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

async function readyContext() {
  const context = fakeContext();
  await context.supervisor.reconcile(state);
  // Empties the recorded calls in place, so a test that starts from here counts just the calls it
  // causes itself.
  context.port.calls.length = 0;
  return context;
}

// The fake clock must be in place before a context exists, or timers armed by it would run on real
// time.
beforeEach(useFakeClock);

test("a sign-in starts the worker, announces its capacity and publishes each change once", async () => {
  const { supervisor, identity, port, events } = fakeContext();
  const published: unknown[] = [];
  // This listener throws on each publish, which proves that one broken subscriber does not keep
  // the next from its snapshots.
  supervisor.subscribe(() => {
    throw new Error("window closed");
  });
  supervisor.subscribe(({ executionClaimRetrying }) => published.push(executionClaimRetrying));
  await supervisor.reconcile(state);
  await advance(6000);
  expect(await events()).toEqual([
    "RECONCILE_STARTED",
    "IDENTITY_RECONCILE_STARTED",
    "DAEMON_RECONCILE_STARTED",
    "RECONCILE_SUCCEEDED",
  ]);
  expect(await supervisor.structuredLogs()).not.toContain("ann");
  expect(supervisor.doctor()).toMatchObject({
    supervisorState: "READY",
    workspaceId: "w1",
    runner: { state: "running" },
  });

  port.change({ executionClaimRetrying: true });
  await advance(6000);
  // Two values for two changes: the health checks that run in between publish nothing when the
  // snapshot is the same.
  expect(published).toEqual([undefined, true]);
  expect(identity.refreshRuntimeMetadata).toHaveBeenCalledTimes(2);
  expect(port.calls).toEqual(["bind", "startWorker"]);
});

test("a dead worker comes back with the next health check, after its capacity has been withdrawn", async () => {
  const { supervisor, identity, port } = await readyContext();
  const healthAtRefresh: string[] = [];
  // Records the health at the moment of each refresh, because the order of withdrawal and restart
  // can't be seen from the end state.
  identity.refreshRuntimeMetadata.mockImplementation(async () => {
    healthAtRefresh.push(supervisor.healthSnapshot().state);
    return identity.snapshot();
  });
  port.change({ state: "stopped", requesterRuntime: undefined });
  await advance(2000);
  // The first refresh runs while the worker is down and withdraws its capacity. The second follows
  // the restart and announces it again.
  expect(healthAtRefresh).toEqual(["DEGRADED", "READY"]);
  expect(port.calls).toEqual(["startWorker"]);
});

test("a worker is watched even when announcing its capacity failed", async () => {
  const { supervisor, identity, port } = fakeContext();
  // Fails just once, so the reconcile itself rejects but the later recovery can refresh. The
  // finally block in the supervisor must have armed the health check by then.
  identity.refreshRuntimeMetadata.mockRejectedValueOnce(new Error("STORAGE_FAILED"));
  await expect(supervisor.reconcile(state)).rejects.toThrow("STORAGE_FAILED");
  port.change({ state: "stopped" });
  await advance(2000);
  expect(port.host.state).toBe("running");
});

// The first code counts as an availability failure and opens the circuit for 5000 ms. The second
// does not, and gets the general 30,000 ms.
test.each([
  ["EXECUTION_LOCATION_POLICY_UNAVAILABLE", undefined, 5000],
  ["DESKTOP_RUNTIME_IDENTITY_NOT_READY", REQUESTER_ROLLOUT, 30_000],
])(
  "%s stops the worker, is retried, opens the circuit and recovers when that ends",
  async (code, rollout, openMs) => {
    const { supervisor, identity, server, port, log } = await readyContext();
    Object.assign(server, { rollout, outcome: { state: "REGISTERING" } });
    // Not awaited, because it sits in retry waits that end only when the next line moves the
    // clock.
    void supervisor.reconcile(state);
    await advance(ALL_RETRIES_MS);
    // The last attempt falls on the final millisecond of the advance, so the current fake time is
    // the moment the circuit opened.
    const retryAt = new Date(Date.now() + openMs).toISOString();
    expect((await log()).filter(({ failureCode }) => failureCode === code).slice(0, 4)).toMatchObject([
      ...[1, 2, 3].map((attempt) => ({ event: "RECONCILE_RETRY_SCHEDULED", attempt })),
      { event: "CIRCUIT_OPENED", attempt: 4, retryAt },
    ]);
    // One stop for four attempts: the first stops the worker, and the later ones find nothing left
    // that may be running.
    expect(port.calls).toEqual(["stop"]);
    expect(supervisor.snapshot()).toMatchObject({ state: "failed", message: code });

    Object.assign(server, { rollout: REQUESTER_ROLLOUT, outcome: {} });
    // Clears the calls of the earlier attempts, so the check below covers just the time in which
    // the circuit is open.
    identity.reconcile.mockClear();
    // The server is well again, yet a plain reconcile is still turned away and does not move the
    // retry time.
    await supervisor.reconcile(state);
    expect((await log()).at(-1)).toMatchObject({ event: "CIRCUIT_REJECTED", attempt: 0, retryAt });
    await advance(openMs - 1);
    expect(identity.reconcile).not.toHaveBeenCalled();
    // No one calls the supervisor here. Recovery starts by itself in the millisecond in which the
    // circuit ends.
    await advance(1);
    expect(supervisor.healthSnapshot().state).toBe("READY");
    expect(supervisor.healthSnapshot()).not.toHaveProperty("lastFailureCode");
  },
);

test.each(["start", "restart", "wake", "another workspace"] as const)(
  "%s passes an open circuit",
  async (entry) => {
    // Without retry delays the first failure opens the circuit at once, so the reconcile below can
    // be awaited without moving the clock.
    const { supervisor, server } = fakeContext({ retryDelaysMs: [] });
    server.rollout = undefined;
    await supervisor.reconcile(state);
    server.rollout = REQUESTER_ROLLOUT;
    // Another workspace gets through with a plain reconcile, as the circuit is held under a key
    // taken from the auth state. A wake takes no argument and uses the state that recovery
    // remembers.
    await (entry === "another workspace"
      ? supervisor.reconcile(testSignedInState(["w2"]))
      : supervisor[entry](state));
    expect(supervisor.healthSnapshot().state).toBe("READY");
  },
);

test.each([
  ["REAUTH_REQUIRED", { state: "REAUTH_REQUIRED" }, {}],
  ["OWNERSHIP_CONFLICT", { state: "OWNERSHIP_CONFLICT" }, {}],
  ["VERSION_INCOMPATIBLE", { state: "FAILED" }, { cliState: "version-mismatch" }],
  ["FAILED", { state: "FAILED" }, { cliState: "missing" }],
  ["FAILED", { state: "FAILED", failureCode: "PLATFORM_UNSUPPORTED" }, {}],
] as const)(
  "a permanent failure ends in %s at once, and nothing retries it",
  async (terminal, outcome, host) => {
    const { supervisor, identity, server, port } = await readyContext();
    server.outcome = outcome;
    port.change(host);
    await supervisor.reconcile(state);
    await advance(120_000);
    // Attempt 4 does not mean four tries: a permanent failure is reported with the number of the
    // last attempt straight away.
    expect(supervisor.healthSnapshot()).toMatchObject({ state: terminal, attempt: 4 });
    // One call comes from the setup and one from this reconcile. Two minutes outlast the open time
    // of a circuit several times over.
    expect(identity.reconcile).toHaveBeenCalledTimes(2);
  },
);

// In the first row the pass returns early and keeps the draining worker. In the second each
// attempt throws before it reaches the stop, so the circuit opens while the worker runs on.
test.each([
  ["DRAINING", { readiness: "DRAINING" }],
  ["CIRCUIT_OPEN", { state: "DEGRADED", failureCode: "RUNTIME_NETWORK_FAILED" }],
] as const)("running executions survive a reconcile that ends %s", async (expected, outcome) => {
  const { supervisor, server, port } = await readyContext();
  server.outcome = outcome;
  void supervisor.reconcile(state);
  await advance(ALL_RETRIES_MS);
  expect(supervisor.healthSnapshot().state).toBe(expected);
  expect(port.calls).toEqual([]);
});

test("a worker of an older boot is stopped first", async () => {
  const { supervisor, port, events } = await readyContext();
  port.change({ requesterRuntime: { ...lentRegistration("w1"), processBootId: "older" } });
  await supervisor.reconcile(state);
  expect(await events()).toContain("STALE_REQUESTER_DAEMON_STOP_STARTED");
  expect(port.calls).toEqual(["stop", "startWorker"]);
});

test("an update ends a reconcile in its retry wait, and nothing from before it goes on afterwards", async () => {
  const { supervisor, server, port, events } = fakeContext();
  server.rollout = undefined;
  // The reconcile fails and waits for its retry, while the start is queued behind it. The
  // interruption has to end both.
  const pending = [supervisor.reconcile(state), supervisor.start(state)];
  // 100 ms lies inside the first retry wait of 250 ms.
  await advance(100);
  supervisor.pauseForUpdate();
  // With the policy back, an operation that wrongly went on would succeed and start a worker,
  // which the last assertion would show.
  server.rollout = REQUESTER_ROLLOUT;
  await supervisor.reconcile(state);
  supervisor.resumeAfterUpdateFailure();
  await advance(60_000);
  await Promise.all(pending);
  expect((await events()).at(-1)).toBe("RECONCILE_RETRY_SCHEDULED");
  expect(port.calls).toEqual([]);
});

test.each(["shutdown", "prepareForSessionEnd"] as const)(
  "%s holds against a reconcile ahead of it, and a wake",
  async (drain) => {
    const { supervisor, port } = fakeContext();
    // The drain is queued behind the reconcile, which arms recovery when it finishes. The drain
    // has to disarm it again, or the minute below would bring the worker back.
    await Promise.all([supervisor.reconcile(state), supervisor[drain]()]);
    await supervisor.wake();
    await advance(60_000);
    expect(port.host.state).toBe("stopped");
    expect(supervisor.healthSnapshot().state).toBe("STOPPED");
  },
);

test("a worker that will not exit fails the session drain", async () => {
  const { supervisor, port } = await readyContext();
  vi.spyOn(port, "disconnect").mockRejectedValue(new Error("DESKTOP_HOST_DAEMON_STILL_RUNNING"));
  await expect(supervisor.prepareForSessionEnd()).rejects.toThrow("DESKTOP_HOST_SUPERVISOR_DRAIN_FAILED");
  expect(supervisor.healthSnapshot().state).toBe("DEGRADED");
});

// Under the requester policy an assertion is lent and the worker stops on quit. Under the legacy
// one the callback gets nothing and the worker keeps running.
test.each([
  ["requester", REQUESTER_ROLLOUT, { id: "assertion-w1" }, "stopped"],
  ["legacy", LEGACY_ROLLOUT, undefined, "running"],
])(
  "the %s policy decides on origin assertions and on what outlives a quit",
  async (_name, rollout, assertion, afterQuit) => {
    const { supervisor, server } = fakeContext();
    server.rollout = rollout;
    await supervisor.reconcile(state);
    expect(await supervisor.withOriginAssertion("w1", "digest", (lent) => lent)).toEqual(assertion);
    expect((await supervisor.prepareForQuit()).state).toBe(afterQuit);
  },
);

// In the last row no reconcile has run, so there is no active binding for the legacy path to
// accept.
test.each([
  ["EXECUTION_LOCATION_POLICY_UNAVAILABLE", undefined],
  ["DESKTOP_RUNTIME_IDENTITY_V2_DISABLED", { ...REQUESTER_ROLLOUT, macosDesktopV2Ready: false }],
  ["DESKTOP_HOST_LEGACY_V1_NOT_READY", LEGACY_ROLLOUT],
])("the origin gate refuses with %s", async (code, rollout) => {
  const { supervisor, server } = fakeContext();
  server.rollout = rollout;
  await expect(supervisor.withOriginAssertion("w1", "digest", () => "sent")).rejects.toThrow(code);
});

test("bad input is refused before any transition, and the in-memory log is bounded", async () => {
  // 60,001 is one above the longest delay allowed, and the constructor throws at once instead of
  // failing on the first retry.
  expect(() => fakeContext({ retryDelaysMs: [60_001] })).toThrow("DESKTOP_HOST_SUPERVISOR_RETRY_INVALID");
  const { supervisor, events } = fakeContext({ maximumInMemoryLogLines: 1 });
  // The workspace w9 is not in the list that holds just w1, so the start is rejected before it
  // logs an event.
  const unlisted = testSignedInState(["w1"], "w9");
  await expect(supervisor.start(unlisted)).rejects.toThrow("DESKTOP_HOST_SUPERVISOR_WORKSPACE_SCOPE_INVALID");
  expect(await events()).toEqual([]);
  await supervisor.reconcile({ authenticated: false });
  expect(await events()).toEqual(["SESSION_DRAIN_AUTHENTICATION_ENDED"]);
});
