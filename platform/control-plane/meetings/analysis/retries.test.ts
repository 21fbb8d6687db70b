import { expect, onTestFinished, test, vi } from "vitest";
import { ProviderFailure } from "../../models/upstream/http.ts";
import { isPassing, RetryingRun } from "./retries.ts";

test("work on a meeting waits for its model, says so after a while, and goes on at once when somebody asks", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAway = true;
  const attempt = vi.fn<() => Promise<void>>(async () => {
    if (isAway) throw new ProviderFailure("MODEL_PROVIDER_UNREACHABLE");
  });
  const fail = vi.fn<() => void>();
  const run = new RetryingRun();
  const done = run.do({ attempt, mayRetrySoon: isPassing, fail, keepsRetrying: () => true });
  await vi.advanceTimersByTimeAsync(25_000);
  expect(fail).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(fail).toHaveBeenCalled();
  const attempts = attempt.mock.calls.length;
  expect(attempts).toBeGreaterThan(10);
  isAway = false;
  run.retryNow();
  await done;
  expect(attempt).toHaveBeenCalledTimes(attempts + 1);
});

test("work that a slow provider lets advance goes on until it is done", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fail = vi.fn<() => void>();
  const run = new RetryingRun();
  let left = 100;
  const attempt = async () => {
    run.advance();
    if ((left -= 1) > 0) throw new ProviderFailure("MODEL_PROVIDER_QUOTA_EXCEEDED");
  };
  const done = run.do({ attempt, mayRetrySoon: isPassing, fail, keepsRetrying: () => true });
  await vi.advanceTimersByTimeAsync(2 * 60 * 60_000);
  await done;
  expect(left).toBe(0);
  expect(fail).not.toHaveBeenCalled();
});
