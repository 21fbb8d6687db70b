/*
 * Checks the order, the time limits and the bypass of a quit, on fake timers and a fake shell.
 * `setUp` installs the lifecycle with an empty plan, and `add` pushes steps that note their name
 * when called. Failures land in the same `done` list, so one array shows the whole sequence.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeShell } from "../testing/fakeShell.ts";
import type { QuitPlan, QuitStep } from "../lifecycle/host.ts";
import { installDesktopQuitLifecycle, type QuitOptions } from "./quit.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp(options: Partial<QuitOptions> = {}) {
  const { application } = fakeShell();
  const done: string[] = [];
  const plan: QuitPlan = { atOnce: [], host: [], workbench: [], realtime: [], cleanup: [] };
  const add = (stage: keyof QuitPlan, name: string, step?: QuitStep) =>
    void plan[stage].push(() => {
      done.push(name);
      return step?.();
    });
  installDesktopQuitLifecycle(application, {
    plan,
    bypassGracefulShutdown: () => false,
    markQuitRequested: () => undefined,
    recordFailure: (stage, failure) => void done.push(`${stage} failed: ${(failure as Error).message}`),
    ...options,
  });
  return { application, add, done };
}

test("a quit drains everything once and in order, whatever fails or is requested again", async () => {
  const { application, add, done } = setUp();
  // The steps are added out of stage order, so the result shows that the stage decides and that
  // adding order counts only within a stage.
  add("cleanup", "tray", () => {
    throw new Error("NO_TRAY");
  });
  add("cleanup", "windows");
  add("workbench", "sessions");
  add("host", "host", () => Promise.reject(new Error("HOST_GONE")));
  add("atOnce", "meetings");
  application.quit();
  application.quit();
  // Both requests were held back: the first started the drain, the second found it running.
  expect(application.ended).toBe(false);
  await vi.runAllTimersAsync();
  expect(application.ended).toBe(true);
  expect(done).toEqual([
    "meetings",
    "host",
    "host failed: HOST_GONE",
    "sessions",
    "tray",
    "cleanup failed: NO_TRAY",
    "windows",
  ]);
});

test("steps that never end neither stop the others nor keep the application alive", async () => {
  const { application, add, done } = setUp();
  const hang = () => new Promise(() => undefined);
  for (const name of ["one", "two", "three", "four"]) add("host", name, hang);
  add("workbench", "sessions");
  application.quit();
  // The hanging steps share 40 seconds: `one` and `two` take 15 each, `three` gets the 10 that
  // remain, and `four` a limit of 0. A step with no time left is still called, which is why
  // `sessions` appears too.
  await vi.advanceTimersByTimeAsync(40_100);
  expect(application.ended).toBe(true);
  expect(done.filter((entry) => !entry.includes("failed"))).toEqual([
    "one",
    "two",
    "three",
    "four",
    "sessions",
  ]);
});

test("an installer that waits is not kept waiting", () => {
  const { application, add, done } = setUp({ bypassGracefulShutdown: () => true });
  add("host", "host");
  // The handler returns before it prevents the quit, so the application ends within this call and
  // the host step is not run.
  application.quit();
  expect(application.ended).toBe(true);
  expect(done).toEqual([]);
});
