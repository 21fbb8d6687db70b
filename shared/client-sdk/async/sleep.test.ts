import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { awakeMs, noticeSleep, onSlept, setAwakeTimeout } from "./sleep.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Timers stand still meanwhile, as on Linux. */
const sleep = (ms: number) => vi.setSystemTime(Date.now() + ms);

test("the clock stands still while the computer sleeps, and says that it has slept", async () => {
  const told = vi.fn();
  const start = awakeMs();
  const stop = onSlept(told);
  await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
  expect(awakeMs() - start).toBe(20 * MINUTE_MS);
  expect(told).not.toHaveBeenCalled();

  sleep(10 * HOUR_MS);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toHaveBeenCalledExactlyOnceWith(10 * HOUR_MS + 10_000);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(awakeMs() - start).toBe(21 * MINUTE_MS);

  sleep(HOUR_MS);
  stop();
  expect([noticeSleep(), noticeSleep()]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(told).toHaveBeenCalledOnce();
});

test("a clock that was put back doesn't keep it from looking", async () => {
  const told = vi.fn();
  const stop = onSlept(told);
  vi.setSystemTime(Date.now() - 10_000);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  sleep(HOUR_MS);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toHaveBeenCalledOnce();
  stop();
});

test("a limit leaves the night out", async () => {
  const end = vi.fn();
  setAwakeTimeout(end, 30 * MINUTE_MS);
  const callOff = setAwakeTimeout(() => expect.fail("called off"), 29 * MINUTE_MS);
  await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
  sleep(10 * HOUR_MS);
  await vi.advanceTimersByTimeAsync(18 * MINUTE_MS);
  callOff();
  expect(end).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3 * MINUTE_MS);
  expect(end).toHaveBeenCalledOnce();
});

test("a limit leaves the night out where timers go on meanwhile, too", () => {
  const timers = vi.spyOn(globalThis, "setTimeout");
  const end = vi.fn();
  setAwakeTimeout(end, 30 * MINUTE_MS);
  sleep(10 * HOUR_MS);
  const due = timers.mock.calls.map(([run]) => run);
  for (const run of due) run();
  expect(end).not.toHaveBeenCalled();
});
