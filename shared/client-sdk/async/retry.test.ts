import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { retryBackgroundRead, wait } from "./retry.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const unavailable = Object.assign(new Error("SERVICE_UNAVAILABLE"), { status: 503 });

test("a read that fails for the moment is tried three times", async () => {
  const read = vi.fn().mockRejectedValue(unavailable);
  const result = expect(retryBackgroundRead(read)).rejects.toBe(unavailable);
  await vi.advanceTimersByTimeAsync(499);
  expect(read).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1501);
  await result;
  expect(read).toHaveBeenCalledTimes(3);
});

test("a refusal is final", async () => {
  const denied = Object.assign(new Error("DENIED"), { status: 403, cause: new TypeError("fetch failed") });
  const read = vi.fn().mockRejectedValue(denied);
  await expect(retryBackgroundRead(read)).rejects.toBe(denied);
  expect(read).toHaveBeenCalledTimes(1);
});

test("an abort ends the wait, and withholds a result that comes too late", async () => {
  const waiting = new AbortController();
  const read = vi.fn().mockRejectedValue(unavailable);
  const result = expect(retryBackgroundRead(read, waiting.signal)).rejects.toBe("gone");
  await vi.advanceTimersByTimeAsync(100);
  waiting.abort("gone");
  await result;
  expect(read).toHaveBeenCalledTimes(1);

  const reading = new AbortController();
  const late = retryBackgroundRead(async () => reading.abort("gone"), reading.signal);
  await expect(late).rejects.toBe("gone");
  // Or else who waits again and again would never end.
  await expect(wait(100, reading.signal)).rejects.toBe("gone");
});
