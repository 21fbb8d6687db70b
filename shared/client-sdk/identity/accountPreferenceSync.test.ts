/*
 * Drives the sync with refreshes that the tests settle by hand and a scheduler that only records
 * calls, so no test waits for an interval.
 */
import { expect, test, vi } from "vitest";
import { startAccountPreferenceSync } from "./accountPreferenceSync.ts";

/**
 * Immediates run after the pending promise callbacks, so the sync has reacted by then.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

function start(eventDriven: boolean) {
  const refreshes: PromiseWithResolvers<void>[] = [];
  const page = { isVisible: true };
  const scheduled = vi.fn(() => () => undefined);
  const refresh = () => {
    refreshes.push(Promise.withResolvers());
    return refreshes.at(-1)!.promise;
  };
  const sync = startAccountPreferenceSync({
    refresh,
    isVisible: () => page.isVisible,
    eventDriven,
    schedule: scheduled,
  });
  return { ...sync, refreshes, page, scheduled };
}

test("wakes during a refresh lead to one more, if only wakes do", async () => {
  for (const [eventDriven, expected] of [
    [true, 2],
    [false, 1],
  ] as const) {
    const { wake, refreshes, scheduled } = start(eventDriven);
    // The first wake starts a refresh and three find it running. Event-driven, they merge into one
    // follow-up, hence 2; otherwise they are dropped and a timer is set. The rejection shows that
    // a failure doesn't end the sync.
    for (let count = 0; count < 4; count += 1) wake();
    refreshes[0]?.reject(new Error("OFFLINE"));
    await settle();
    expect(refreshes).toHaveLength(expected);
    expect(scheduled).toHaveBeenCalledTimes(eventDriven ? 0 : 1);
  }
});

test("nothing is refreshed while hidden or after the end", async () => {
  const { wake, stop, refreshes, page, scheduled } = start(false);
  page.isVisible = false;
  wake();
  expect(refreshes).toHaveLength(0);
  page.isVisible = true;
  wake();
  stop();
  refreshes[0]?.resolve();
  await settle();
  wake();
  expect(refreshes).toHaveLength(1);
  expect(scheduled).not.toHaveBeenCalled();
});
