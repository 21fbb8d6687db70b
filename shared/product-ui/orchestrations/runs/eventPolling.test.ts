/*
 * Drives the poller with fake timers and a queue of prepared replies, and records the time and
 * cursor of each read.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { subscribeDesktopRunEvents } from "./eventPolling.ts";

test("the poller drains a backlog, keeps its cursor through a failure and ignores a read after its stop", async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const page = (events: number, nextSequence: number, hasMore = false) => ({
    events: Array.from({ length: events }),
    nextSequence,
    hasMore,
  });
  const late = Promise.withResolvers<ReturnType<typeof page>>();
  // In order: a full page with more to come, an empty page with a lower sequence, a failure, and a
  // read still open at the stop.
  const replies = [
    async () => page(3, 3, true),
    async () => page(0, 1),
    () => Promise.reject(new Error("down")),
    () => late.promise,
  ];
  const reads: number[][] = [];
  const onEvents = vi.fn<() => void>();
  const stop = subscribeDesktopRunEvents((cursor) => {
    reads.push([Date.now(), cursor]);
    return replies.shift()?.() ?? late.promise;
  }, onEvents);
  await vi.advanceTimersByTimeAsync(10_000);
  stop();
  late.resolve(page(1, 4, true));
  await vi.runAllTimersAsync();
  // More to come means no wait, so the second read is also at 0. The lower sequence 1 leaves the
  // cursor at 3. The failure at 750 adds the retry delay of 2000, giving 2750.
  expect(reads).toEqual([
    [0, 0],
    [0, 3],
    [750, 3],
    [2750, 3],
  ]);
  expect(onEvents).toHaveBeenCalledOnce();
});
