/*
 * Checks in which order the lifecycle calls its port, using a fake port that only records the
 * names of its steps. setUp also offers a way to make one coming step fail, or to run code in the
 * middle of it. callsOf awaits some work and then empties the record, so each list it returns
 * holds just the calls since the last emptying.
 */
import { expect, test } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { DesktopAgentRuntimeLifecycle } from "./lifecycle.ts";

const ann = testSignedInState(["w1", "w2"]);
const signedOut = { authenticated: false } as const;
const START = ["resume", "resumeMessages", "start"];
const WIND_DOWN = ["prepare", "prepareMessages", "stop"];

function setUp() {
  const calls: string[] = [];
  /** Runs once, inside the next call of that name. */
  const next = new Map<string, () => void>();
  const step = (name: string) => async () => {
    // Recorded before the hook runs, so a step that fails still shows up in the list.
    calls.push(name);
    const hook = next.get(name);
    next.delete(name);
    hook?.();
  };
  const lifecycle = new DesktopAgentRuntimeLifecycle({
    prepareWorkbench: step("prepare"),
    prepareMessages: step("prepareMessages"),
    stopHost: step("stop"),
    startHost: step("start"),
    resumeWorkbench: () => void calls.push("resume"),
    resumeMessages: () => void calls.push("resumeMessages"),
  });
  const failNext = (name: string) =>
    next.set(name, () => {
      throw new Error("FAILED");
    });
  const callsOf = async (work: Promise<void>) => {
    await work;
    return calls.splice(0);
  };
  return { lifecycle, calls, next, failNext, callsOf };
}

test("the runtime follows the account, not the workspace", async () => {
  const { lifecycle, callsOf } = setUp();
  expect(await callsOf(lifecycle.reconcile(ann))).toEqual(START);
  expect(await callsOf(lifecycle.reconcile({ ...ann, currentWorkspaceId: "w2" }))).toEqual(["start"]);
  expect(await callsOf(lifecycle.reconcile({ ...ann, actorId: "bob" }))).toEqual([...WIND_DOWN, ...START]);
  const signingOut = lifecycle.reconcile(signedOut);
  // reconcile notes the new actor before it first waits, so a start on demand is refused even
  // before the wind-down has finished.
  expect(() => lifecycle.admitStart()).toThrow("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
  expect(await callsOf(signingOut)).toEqual(WIND_DOWN);
  expect(await callsOf(lifecycle.reconcile(signedOut))).toEqual([]);
});

test("a sign-out stops a runtime that a session started, even when saving fails", async () => {
  const { lifecycle, calls, failNext, callsOf } = setUp();
  failNext("start");
  await expect(lifecycle.reconcile(ann)).rejects.toThrow("FAILED");
  // The failed start left no owner behind. This admission alone is why the sign-out below has
  // something to wind down.
  lifecycle.admitStart();
  failNext("prepare");
  await expect(lifecycle.reconcile(signedOut)).rejects.toThrow("FAILED");
  expect(calls.splice(0)).toEqual([...START, ...WIND_DOWN]);
  expect(await callsOf(lifecycle.reconcile(ann))).toEqual(START);
});

test("an update undoes a start in flight and voids reconciles until it has failed", async () => {
  const { lifecycle, next, callsOf } = setUp();
  next.set("start", () => lifecycle.pauseForUpdate());
  // Not awaited, so both reconciles are queued before the pause. The first undoes its own start
  // with "stop"; the second finds itself void and adds no calls.
  void lifecycle.reconcile(ann);
  expect(await callsOf(lifecycle.reconcile(ann))).toEqual([...START, "stop"]);
  expect(() => lifecycle.admitStart()).toThrow("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
  // A pause voids reconciles but not suspend, which heeds only its own signal.
  expect(await callsOf(lifecycle.suspend(new AbortController().signal))).toEqual(WIND_DOWN);
  lifecycle.resumeAfterUpdateFailure();
  expect(await callsOf(lifecycle.reconcile(ann))).toEqual(START);
});
