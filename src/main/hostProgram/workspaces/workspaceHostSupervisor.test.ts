/*
 * Checks how the workspace supervisor moves between contexts: which worker runs, which one is
 * shown, and when a background one ends. Each test drives it with sign-in states and a fake clock,
 * then reads the in-memory hosts. Most expectations list the hosts in order of creation, so a
 * position in the list identifies a context.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { fakeContext, useFakeClock } from "../testing/fakes.ts";
import { DesktopWorkspaceHostSupervisor } from "./workspaceHostSupervisor.ts";

const SCOPE_REQUIRED = "DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED";
const inWorkspace = (id: string) => testSignedInState(["w1", "w2"], id);
/**
 * Reports w1 as the current workspace whatever a test has reconciled since.
 */
const status = async () => inWorkspace("w1");

/** The user has moved on to w2, while w1 still runs an execution. */
async function afterSwitch() {
  // The first context is handed over directly and the others come from the factory in order. The
  // third stays stopped until a test needs one more context.
  const [first, second, third] = [fakeContext(), fakeContext(), fakeContext()] as const;
  const spare = [second, third];
  const hosts = new DesktopWorkspaceHostSupervisor(first, () => spare.shift()!, status);
  // The lease keeps w1 from retiring after the switch, until a test clears it.
  first.server.hasLeases = true;
  await hosts.reconcile(inWorkspace("w1"));
  await hosts.reconcile(inWorkspace("w2"));
  // Lets work that is already due finish without moving the clock, so no retirement interval
  // passes here.
  await vi.advanceTimersByTimeAsync(0);
  return { hosts, first, second, states: () => [first, second, third].map(({ port }) => port.host.state) };
}

beforeEach(useFakeClock);

test("after a switch the old worker finishes its executions unseen, and then retires", async () => {
  const { hosts, first, states } = await afterSwitch();
  const listener = vi.fn();
  hosts.subscribe(listener);
  // Passes come and go in this minute, yet the lease keeps the first worker running.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(first.setForeground).toHaveBeenLastCalledWith(false);
  expect(states()).toEqual(["running", "running", "stopped"]);

  first.server.hasLeases = false;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(states()).toEqual(["stopped", "running", "stopped"]);
  // The first worker's stop must not reach subscribers, because w2 is the workspace on display.
  expect(listener).not.toHaveBeenCalled();
  expect(hosts.snapshot().binding?.workspaceId).toBe("w2");
});

test("switching back before a retirement's last step keeps the worker", async () => {
  const { hosts, first, second } = await afterSwitch();
  // Without this lease w2 could retire itself once it goes to the background.
  second.server.hasLeases = true;
  const idle = Promise.withResolvers<boolean>();
  // Holds the answer open, so the switch back happens between the idle check and the stop.
  first.identity.retireIfIdle.mockReturnValueOnce(idle.promise);
  await vi.advanceTimersByTimeAsync(30_000);
  await hosts.reconcile(inWorkspace("w1"));
  // The late yes arrives when w1 is selected again, so it must no longer lead to a stop.
  idle.resolve(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(first.port.calls).not.toContain("stop");
});

test("a background workspace gives origin assertions only to its own workbench sessions", async () => {
  const { hosts } = await afterSwitch();
  const assertIn = (workspaceId: string) =>
    hosts.withOriginAssertion(workspaceId, "digest", (lent) => lent?.id);
  const as = (actorId: string) => ({
    owner: { actorId, tenantId: "t1", workspaceId: "w1" },
    loginSessionId: "s",
  });
  // The foreground workspace needs no workbench session; the background one answers only for ann's
  // session in w1.
  expect(await assertIn("w2")).toBe("assertion-w2");
  expect(await runWithWorkbenchAccess(as("ann"), () => assertIn("w1"))).toBe("assertion-w1");
  await expect(assertIn("w1")).rejects.toThrow(SCOPE_REQUIRED);
  await expect(runWithWorkbenchAccess(as("bob"), () => assertIn("w1"))).rejects.toThrow(SCOPE_REQUIRED);
  // A pause for an update refuses even the foreground workspace.
  hosts.pauseForUpdate();
  await expect(assertIn("w2")).rejects.toThrow(SCOPE_REQUIRED);
});

test("work that begins before any page has asked who is signed in finds its host", async () => {
  const context = fakeContext();
  const hosts = new DesktopWorkspaceHostSupervisor(context, () => fakeContext(), status);
  // Deliberately not awaited: the request starts before the reconcile that brings the host up.
  const early = hosts.withOriginAssertion("w1", "digest", (lent) => lent?.id);
  await Promise.all([early, hosts.reconcile(inWorkspace("w1"))]);
  expect(await early).toBe("assertion-w1");
  // Both paths must share a single start of the worker.
  expect(context.port.calls.filter((call) => call === "startWorker")).toHaveLength(1);
});

test("a host that the user has stopped stays so until the user starts it; a healthy one is left alone", async () => {
  const hosts = new DesktopWorkspaceHostSupervisor(fakeContext(), () => fakeContext(), status);
  const state = inWorkspace("w2");
  await hosts.reconcile(state);
  expect(hosts.isSettled(state)).toBe(true);
  expect(hosts.isSettled(inWorkspace("w1"))).toBe(false);
  // Being settled expires with time, so a healthy host is eventually reconciled again.
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(hosts.isSettled(state)).toBe(false);

  await hosts.shutdown();
  // A host stopped by the user counts as settled, and the reconcile below leaves it stopped.
  expect(hosts.isSettled(state)).toBe(true);
  expect((await hosts.reconcile(state)).state).toBe("stopped");
  await expect(hosts.withOriginAssertion("w2", "digest", () => 0)).rejects.toThrow("DESKTOP_HOST_STOPPED");
  await hosts.start(state);
  await hosts.shutdown();
  // The end of the session lifts the user's stop, so the next reconcile starts the worker without
  // an explicit start.
  await hosts.prepareForSessionEnd();
  expect((await hosts.reconcile(state)).state).toBe("running");
});

test.each(["shutdown", "prepareForSessionEnd", "prepareForQuit", "restart"] as const)(
  "%s waits neither for a worker that hangs nor for the next attempts to start it",
  async (end) => {
    const context = fakeContext();
    const hosts = new DesktopWorkspaceHostSupervisor(context, () => fakeContext(), status);
    const state = inWorkspace("w1");
    context.port.hangs = true;
    // Two requests are under way, so the end must get past both the hanging start and the one
    // behind it.
    const started = [hosts.reconcile(state), hosts.reconcile(state)];
    await vi.advanceTimersByTimeAsync(1000);
    // Affects new starts only; the pending one still hangs. Restart needs this for its own worker
    // to come up.
    context.port.hangs = false;
    const ended = end === "restart" ? hosts.restart(state) : hosts[end]();
    // The clock does not move, so an end that waited for a timeout or a retry delay would never
    // resolve here.
    await vi.advanceTimersByTimeAsync(0);
    expect((await ended).state).toBe(end === "restart" ? "running" : "stopped");
    // The overtaken reconciles must resolve as well, not reject.
    await Promise.all(started);
  },
);

test("another account ends every context of the previous one", async () => {
  const { hosts, states } = await afterSwitch();
  // The workspace is the same but the actor is not, so w1's old context is not reused and the
  // third one runs.
  await hosts.reconcile({ ...inWorkspace("w1"), actorId: "bob" });
  expect(states()).toEqual(["stopped", "stopped", "running"]);
});

test("an end that fails in one context still ends the others, and can be repeated", async () => {
  const { hosts, second, states } = await afterSwitch();
  // Fails once and only for w2, so the repeated end below can succeed.
  vi.spyOn(second.port, "disconnect").mockRejectedValueOnce(new Error("DESKTOP_HOST_DAEMON_STILL_RUNNING"));
  await expect(hosts.prepareForSessionEnd()).rejects.toThrow("DESKTOP_HOST_SUPERVISOR_DRAIN_FAILED");
  expect(states()).toEqual(["stopped", "running", "stopped"]);
  // Signing out runs the end again and reaches the worker left running.
  await hosts.reconcile({ authenticated: false });
  expect(states()).toEqual(["stopped", "stopped", "stopped"]);
});

test("after the quit has begun only an explicit start brings a worker back", async () => {
  const { hosts, states } = await afterSwitch();
  // The reconcile and the wake arrive while the quit is in progress, and neither may revive a
  // worker.
  await Promise.all([hosts.prepareForQuit(), hosts.reconcile(inWorkspace("w2")), hosts.wake()]);
  expect(states()).toEqual(["stopped", "stopped", "stopped"]);
  expect(await hosts.start(inWorkspace("w2"))).toMatchObject({ state: "running" });
});
