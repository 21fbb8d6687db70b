/*
 * Compares the next morning or evening time with a known instant, also across a change of the
 * clocks and for a time that isn't valid.
 */
import { expect, test } from "vitest";
import { nextMorningEveningTime } from "./nextTime.ts";

test.each([
  ["Asia/Shanghai", "08:00", null, "2026-03-02T07:59:30+08:00", "2026-03-02T08:00:00+08:00"],
  ["Asia/Shanghai", "08:00", null, "2026-03-02T08:00:00+08:00", "2026-03-03T08:00:00+08:00"],
  ["Asia/Shanghai", "08:00", "18:30", "2026-03-02T09:00:00+08:00", "2026-03-02T18:30:00+08:00"],
  // The clocks are changed in the night between.
  ["Europe/Berlin", "08:00", null, "2026-03-28T20:00:00+01:00", "2026-03-29T08:00:00+02:00"],
  // They skip this time.
  ["Europe/Berlin", "02:30", null, "2026-03-29T00:10:00+01:00", "2026-03-29T03:30:00+02:00"],
  ["Asia/Shanghai", "25:00", null, "2026-03-02T08:00:00+08:00", undefined],
])("in %s with %s and %s, at %s comes %s", (timeZone, morningAt, eveningAt, now, next) => {
  const found = nextMorningEveningTime({ timeZone, morningAt, eveningAt }, Date.parse(now));
  // A row without a next time holds undefined, which && passes on as it is; Date.parse would make
  // NaN of it.
  expect(found).toBe(next && Date.parse(next));
});
