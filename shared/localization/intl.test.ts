/*
 * Tests how times, days, sizes and durations read, mostly in US English. Times are given in local
 * time against a fixed `now`, so the results depend neither on the clock nor on the time zone.
 */
import { expect, test } from "vitest";
import { createFormatter } from "./intl.ts";

const format = createFormatter("en-US");
/**
 * Months count from 0: this is Tuesday, March 10, 2026, 9:00.
 */
const now = new Date(2026, 2, 10, 9).getTime();

// Minutes are cut, not rounded: 5.9 gives 5. Days follow the calendar: 32 hours ago is yesterday,
// but 34 hours ago, before that midnight, is 2 days ago.
test.each([
  [now - 20_000, "now"],
  [now - 5.9 * 60_000, "5 minutes ago"],
  [now + 3 * 3_600_000, "in 3 hours"],
  [new Date(2026, 2, 9, 1), "yesterday"],
  [new Date(2026, 2, 8, 23), "2 days ago"],
  [new Date(2026, 1, 1), "Feb 1, 2026"],
  ["soon", ""],
])("relative time of %s is %j", (value, text) => {
  expect(format.relativeTime(value, now)).toBe(text);
});

test.each([
  [new Date(2026, 2, 10, 16, 5), "4:05 PM"],
  [new Date(2026, 2, 9, 1), "Yesterday"],
  [new Date(2026, 2, 11, 23), "Tomorrow"],
  [new Date(2026, 2, 6), "Fri"],
  [new Date(2026, 1, 1), "Feb 1"],
  [new Date(2025, 11, 31), "Dec 31, 2025"],
])("the time of %s in a list is %j", (value, text) => {
  expect(format.listTime(value, now)).toBe(text);
});

test("a weekday that stands alone is recognised in Japanese and Korean, too", () => {
  const sunday = new Date(2026, 2, 8);
  expect(
    (["ja-JP", "ko-KR"] as const).map((locale) => createFormatter(locale).listTime(sunday, now)),
  ).toEqual(["日曜日", "일요일"]);
});

// Three days ahead a weekday is enough; a week ahead it would be today's again, and the date
// appears.
test.each([
  [new Date(2026, 2, 10, 16, 5), "today 4:05 PM"],
  [new Date(2026, 2, 11, 4, 55), "tomorrow 4:55 AM"],
  [new Date(2026, 2, 13, 9, 30), "Fri 9:30 AM"],
  [new Date(2026, 2, 17, 9, 30), "Mar 17, 9:30 AM"],
  [new Date(2025, 11, 31, 9, 30), "Dec 31, 2025, 9:30 AM"],
])("the day and the hour of %s are %j", (value, text) => {
  expect(format.dayTime(value, now)).toBe(text);
});

test("a day of another year names it, wherever it is shown", () => {
  expect(format.date("2001-05-04", { month: "short", day: "numeric" })).toBe("May 4, 2001");
});

// One byte less than 1 MB would round to 1024 KB and moves up a unit. `map` takes the bare
// functions, so they must work without `format` as `this`.
test("sizes and durations use the largest fitting units", () => {
  expect([0, 1536, 1024 ** 2 - 1, 250.4 * 1024 ** 3].map(format.bytes)).toEqual([
    "0 B",
    "1.5 KB",
    "1 MB",
    "250 GB",
  ]);
  expect([350, 185_000, 7_205_000].map(format.duration)).toEqual(["350 ms", "3 min 5 sec", "2 hr"]);
});
