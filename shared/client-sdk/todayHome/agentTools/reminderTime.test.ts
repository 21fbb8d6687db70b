/*
 * Checks which calendar day `completeReminder` picks for different ways of naming one, all counted
 * from the same Monday.
 */
import { expect, test } from "vitest";
import { completeReminder } from "./reminderTime.ts";

// May 1 is past, so "01" means June 1, and February 29 waits for the leap year 2028. Zeros must
// not override the weekday.
test.each([
  ["on Monday, later today", { weekDay: 1 }, "2026-05-04"],
  ["on Monday of next week", { weekDay: 1, inWeeks: 1 }, "2026-05-11"],
  ["on Wednesday of next week", { weekDay: 3, inWeeks: 1 }, "2026-05-13"],
  ["next week", { inWeeks: 1 }, "2026-05-11"],
  ["on February 29", { date: "02-29" }, "2028-02-29"],
  ["on the 1st", { date: "01" }, "2026-06-01"],
  ["on Wednesday, with all other numbers at zero", { weekDay: 3, inWeeks: 0, inDays: 0 }, "2026-05-06"],
])("%s, said on a Monday", (_, wish, localDate) => {
  // This is 08:00 in Shanghai, so 09:00 is still ahead and "on Monday" can mean today.
  const monday = Date.parse("2026-05-04T00:00:00Z");
  const reminder = completeReminder(
    { title: "x", time: "09:00", ...wish },
    undefined,
    "Asia/Shanghai",
    monday,
  );
  expect(reminder).toMatchObject({ recurrence: "ONCE", localDate });
});
