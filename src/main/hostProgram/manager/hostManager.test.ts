/*
 * Drives the host manager against a fake port and checks the order of port calls and the snapshots
 * returned. Each test builds its own manager, and takeCalls empties the call log, so an
 * expectation covers only what happened since the previous one.
 */
import { expect, test, vi } from "vitest";
import type { DesktopHostPreferences } from "../../../shared/hostProgram/preferences.ts";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { createManager, FakePort, lentRegistration, useFakeClock } from "../testing/fakes.ts";

const state = testSignedInState(["w1", "w2"]);
const binding = { actorId: "ann", workspaceId: "w1" };

function setUp() {
  const port = new FakePort();
  return { port, manager: createManager(port), takeCalls: () => port.calls.splice(0) };
}

test("a daemon is registered once a login, started as the preferences allow, and moved with the workspace", async () => {
  const { manager, takeCalls } = setUp();
  await manager.setPreferences({ autoStart: false, autoStop: false });
  await manager.reconcile(state);
  await manager.reconcile(state);
  // One registration for two reconciles: the first confirms the binding, and the second finds it
  // confirmed. Nothing starts, because autoStart is off.
  expect(takeCalls()).toEqual(["register"]);
  expect(await manager.start(state)).toMatchObject({ state: "running", binding });
  expect(await manager.prepareForQuit()).toMatchObject({ state: "running" });
  expect(await manager.reconcile({ authenticated: false })).toEqual({
    state: "stopped",
    cliState: "ready",
    binding,
  });
  await manager.reconcile(state);
  await manager.reconcile(testSignedInState(["w1", "w2"], "w2"));
  // The sign-out gives "stop" and forgets the confirmed binding, so the next reconcile registers
  // again although account and workspace are the same. Moving to w2 then disconnects w1 before it
  // registers.
  expect(takeCalls()).toEqual(["start", "stop", "register", "disconnect", "register"]);
});

test("a start that fails counts only if the host does not come up after all", async () => {
  useFakeClock();
  const { port, manager } = setUp();
  vi.spyOn(port, "start").mockRejectedValue(new Error("CLI_TIMEOUT"));
  const failed = manager.start(state);
  // The verification waits 0, 250, 750 and 1500 ms in turn, 2500 in all, before the original error
  // is reported.
  await vi.advanceTimersByTimeAsync(2500);
  expect(await failed).toEqual({ state: "failed", cliState: "ready", binding, message: "CLI_TIMEOUT" });

  const late = manager.start(state);
  // The inspections at 0 and 250 ms come too early; the one at 1000 ms sees the host running, so
  // the rejected start still ends well.
  setTimeout(() => port.change({ state: "running" }), 900);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await late).toEqual({ state: "running", cliState: "ready", binding });
});

test("a repair rotates the credential at most once in 30 seconds", async () => {
  useFakeClock();
  const { manager, takeCalls } = setUp();
  await manager.repairRegistration(state);
  await manager.repairRegistration(state);
  // An age of exactly 30,000 ms is no longer below the limit, so the third repair goes through,
  // while the second made no call.
  vi.advanceTimersByTime(30_000);
  await manager.repairRegistration(state);
  expect(takeCalls()).toEqual(["register", "start", "stop", "register", "start"]);
});

test("a worker is kept only while it matches the registration and the program's version", async () => {
  const { port, manager, takeCalls } = setUp();
  const run = async (registrationId: string, action: "reconcile" | "restart" = "reconcile") => {
    await manager.reconcileRequesterRuntime(state, lentRegistration("w1", registrationId), action);
    return takeCalls();
  };
  expect(await run("r1")).toEqual(["bind", "startWorker"]);
  expect(await run("r1")).toEqual([]);
  expect(await run("r1", "restart")).toEqual(["stop", "startWorker"]);
  expect(await run("r2")).toEqual(["stop", "startWorker"]);
  // The registration still matches here; the version difference alone has the worker replaced.
  port.change({ version: "1.0.0", desiredVersion: "1.1.0" });
  expect(await run("r2")).toEqual(["stop", "startWorker"]);

  // Ann's registration is refused for bob before the port is even inspected.
  const foreign = await manager.reconcileRequesterRuntime(
    { ...state, actorId: "bob" },
    lentRegistration("w1"),
    "start",
  );
  expect(foreign.message).toBe("DESKTOP_RUNTIME_HANDOFF_BINDING_MISMATCH");
  expect(takeCalls()).toEqual([]);
});

test("all lent credentials reach the port, and none reaches a snapshot", async () => {
  const { port, manager } = setUp();
  const start = vi.spyOn(port, "startRequesterRuntime");
  const additionalRegistrations = [lentRegistration("w2", "r2"), lentRegistration("w3", "r3")];
  const snapshot = await manager.reconcileRequesterRuntime(
    state,
    { ...lentRegistration("w1"), additionalRegistrations },
    "start",
  );
  expect(start.mock.calls[0]?.[0]).toMatchObject({
    credential: "credential-r1",
    serverUrl: "https://api",
    additionalRegistrations: [{ credential: "credential-r2" }, { credential: "credential-r3" }],
  });
  // The expected identity is copied field by field without the credential, so nothing secret gets
  // into the snapshot.
  expect(JSON.stringify(snapshot)).not.toContain("credential-");
});

test("invalid preferences change nothing", async () => {
  const { manager } = setUp();
  // The cast gets a value without autoStop past the type check, so that the check at run time is
  // what refuses it.
  const partial = { autoStart: false } as DesktopHostPreferences;
  await expect(manager.setPreferences(partial)).rejects.toThrow("DESKTOP_HOST_PREFERENCES_INVALID");
  expect(await manager.getPreferences()).toEqual({ autoStart: true, autoStop: false });
});
