import { createFormatter, createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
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
  ["*/7 * * * *", "Custom schedule"],
  ["0 9 1 * 1", "Custom schedule"],
  ["0 9 * 2 *", "Custom schedule"],
  ["0 24 * * *", "Custom schedule"],
  ["0 0 9 * * *", "Custom schedule"],
])("%s reads %s, and comes back as it was", (schedule, text) => {
  const words = scheduleText(schedule, createTranslator("en-US"), createFormatter("en-US"));
  expect(words.replaceAll(/\s/g, " ")).toBe(text);
  expect(formatSchedulePattern(parseSchedulePattern(schedule))).toBe(schedule);
});

test("days by range, and Sunday as 7, are understood", () => {
  expect(parseSchedulePattern("0 9 * * 5-7").weekdays).toEqual([0, 5, 6]);
});
