/*
 * Drives the readiness wait on a fake clock, with a state that turns READY after a given number of
 * seconds.
 */
import type { WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { waitForReadiness } from "./readiness.ts";

// Silence may last 60 seconds, UNAVAILABLE 15: hence 40 and 10 pass, 90 and 20 fail.
test.each<readonly [WorkerHealth["state"] | undefined, number, string]>([
  [undefined, 40, "ready"],
  ["UNAVAILABLE", 10, "ready"],
  ["UNAVAILABLE", 20, "DESKTOP_HOST_EXECUTION_UNAVAILABLE"],
  [undefined, 90, "DESKTOP_HOST_EXECUTION_UNAVAILABLE"],
])("a host that starts slowly is not given up, unlike one that can't work (%s for %i s)", async (...row) => {
  const [before, seconds, outcome] = row;
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const readyAt = Date.now() + seconds * 1000;
  // Both outcomes are handled before the clock moves, so no rejection goes unhandled.
  const ended = waitForReadiness(async () => (Date.now() < readyAt ? before : "READY"), 100).then(
    () => "ready",
    (failure: Error) => failure.message,
  );
  await vi.advanceTimersByTimeAsync(100_000);
  expect(await ended).toBe(outcome);
});
