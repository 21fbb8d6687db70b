import { createFormatter, createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { formatSchedulePattern, parseSchedulePattern } from "./pattern.ts";
import { scheduleText } from "./scheduleText.ts";

test.each([
  ["*/30 * * * *", "Every 30 minutes"],
  ["0 * * * *", "Every hour"],
  ["5 * * * *", "Hourly at :5"],
  ["0 9 * * *", "Daily 9:00 AM"],
  ["30 8 * * 1-5", "Weekdays 8:30 AM"],
  ["0 9 * * 0,6", "Sun and Sat 9:00 AM"],
  ["0 9 28 * *", "Monthly on day 28, 9:00 AM"],
  ["0 9 31 * *", "Monthly on day 31, 9:00 AM (not in shorter months)"],
  ["0 9 L * *", "Monthly on the last day, 9:00 AM"],
  ["0 9 * * 1#1", "Next: Mon, May 4, 9:00 AM, Mon, Jun 1, 9:00 AM, and Mon, Jul 6, 9:00 AM"],
  ["0 9 1 5 1", "Next: Mon, May 4, 9:00 AM, Mon, May 11, 9:00 AM, and Mon, May 18, 9:00 AM"],
  ["0 24 * * *", "Custom schedule"],
  ["0 0 9 * * *", "Custom schedule"],
])("%s reads %s, and comes back as it was", (schedule, text) => {
  vi.useFakeTimers({ now: Date.UTC(2026, 4, 1, 12) });
  const words = scheduleText(schedule, "Asia/Tokyo", createTranslator("en-US"), createFormatter("en-US"));
  vi.useRealTimers();
  expect(words.replaceAll(/\s/g, " ")).toBe(text);
  expect(formatSchedulePattern(parseSchedulePattern(schedule))).toBe(schedule);
});

test("days by range, and Sunday as 7, are understood", () => {
  expect(parseSchedulePattern("0 9 * * 5-7").weekdays).toEqual([0, 5, 6]);
});
