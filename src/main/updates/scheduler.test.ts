/*
 * Runs the scheduler on fake timers against a real updater whose port can only fetch a manifest.
 * The tests follow the number of fetches over simulated hours, and check how preferences are
 * repaired, saved and restored. With the random source fixed, the waits are exact numbers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpdatePreferences } from "../../shared/updates/types.ts";
import { automaticUpdateRetryDelay, DesktopUpdateScheduler } from "./scheduler.ts";
import { DesktopUpdater, type UpdatePort } from "./updater.ts";

const HOUR = 3_600_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function schedule(stored: UpdatePreferences | Error) {
  // The offer equals the running version, so a successful check ends as up-to-date and no download
  // is tried.
  const fetchManifest = vi.fn<UpdatePort["fetchManifest"]>(async () => ({
    version: "1.0.0",
    channel: "stable",
    assetUrl: "https://releases.example/app.dmg",
    sha256: "ab".repeat(32),
  }));
  const updater = new DesktopUpdater({ fetchManifest } as unknown as UpdatePort, {
    currentVersion: "1.0.0",
  });
  const failures: unknown[][] = [];
  const save = vi.fn(async () => undefined);
  const load = async () => {
    if (stored instanceof Error) throw stored;
    return stored;
  };
  const scheduler = new DesktopUpdateScheduler(
    updater,
    { load, save },
    {
      // Half makes the first wait 30,000 + 0.5 * 30,000 = 45,000 ms and the jitter factor 0.8 +
      // 0.4 * 0.5 = 1.
      random: () => 0.5,
      onAutomaticUpdateFailure: (...values) => void failures.push(values),
    },
  );
  return { scheduler, updater, fetchManifest, save, failures };
}

const usual: UpdatePreferences = { channel: "stable", automaticChecks: true, automaticDownloads: true };

test("it checks soon after the start, hourly, after waking up, and sooner again after failures", async () => {
  const { scheduler, fetchManifest, failures } = schedule(usual);
  await scheduler.start(true);
  await vi.advanceTimersByTimeAsync(44_999);
  expect(fetchManifest).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(fetchManifest).toHaveBeenCalledTimes(1);

  // One millisecond short of the hour the last check is still recent, so waking up fetches
  // nothing.
  await vi.advanceTimersByTimeAsync(HOUR - 1);
  await scheduler.resume();
  expect(fetchManifest).toHaveBeenCalledTimes(1);
  fetchManifest.mockRejectedValue(new Error("UPDATE_MANIFEST_FETCH_FAILED"));
  // The hourly check fails first, then the retries after one and two minutes: four fetches in all.
  await vi.advanceTimersByTimeAsync(1);
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(fetchManifest).toHaveBeenCalledTimes(4);
  expect(failures).toEqual([1, 2, 3].map((count) => ["UPDATE_MANIFEST_FETCH_FAILED", count, "check"]));
  // Failed background fetches leave `lastCheckedAt` alone. It is over an hour old by now, so
  // waking up checks at once.
  await scheduler.resume();
  expect(fetchManifest).toHaveBeenCalledTimes(5);

  scheduler.stop();
  await vi.advanceTimersByTimeAsync(3 * HOUR);
  expect(fetchManifest).toHaveBeenCalledTimes(5);
});

test("after a failed installation nothing happens by itself", async () => {
  const { scheduler, updater, fetchManifest } = schedule(usual);
  // This reason is among the blocking ones, so neither start, configure nor resume leads to a
  // check.
  updater.fail("UPDATE_INSTALLER_HANDOFF_FAILED");
  await scheduler.start(true);
  await scheduler.configure(usual);
  await scheduler.resume();
  await vi.advanceTimersByTimeAsync(2 * HOUR);
  expect(fetchManifest).not.toHaveBeenCalled();
});

test("preferences stay on the stable channel, and as they were when they can't be saved", async () => {
  // A stored beta channel and an unreadable store both end as the usual values, which are written
  // back.
  for (const stored of [{ ...usual, channel: "beta" } as const, new Error("UPDATE_PREFERENCES_INVALID")]) {
    const { scheduler, save } = schedule(stored);
    expect((await scheduler.start(false)).preferences).toEqual(usual);
    expect(save).toHaveBeenCalledWith(usual);
  }
  const { scheduler, updater, save } = schedule(usual);
  await scheduler.start(true);
  save.mockRejectedValue(new Error("ENOSPC"));
  await expect(scheduler.configure({ ...usual, automaticChecks: false })).rejects.toThrow("ENOSPC");
  expect(updater.snapshot().preferences).toEqual(usual);
});

test("waits grow to half an hour", () => {
  const minutes = (failures: number, random: number) =>
    automaticUpdateRetryDelay(failures, () => random) / 60_000;
  expect([1, 2, 4, 5].map((failures) => minutes(failures, 0.5))).toEqual([1, 2, 8, 16]);
  // Nine failures give a base of 30 minutes: times 0.8 is 24, times 1.2 is 36 and capped at 30.
  expect([minutes(9, 0), minutes(9, 1)]).toEqual([24, 30]);
});
