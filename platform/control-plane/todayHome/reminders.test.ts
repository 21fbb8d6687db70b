import { expect, test } from "vitest";
import { nextReminderTime } from "./reminders.ts";

test.each([
  ["the clocks' summer time", "2026-03-28T12:00:00Z", "DAILY", "09:00", "2026-03-29T07:00:00.000Z"],
  ["a time that the clocks skip", "2026-03-29T00:00:00Z", "DAILY", "02:30", "2026-03-29T01:30:00.000Z"],
  ["a time that comes twice", "2026-10-25T00:30:00Z", "DAILY", "02:30", "2026-10-26T01:30:00.000Z"],
  ["the very moment", "2026-05-05T07:00:00Z", "DAILY", "09:00", "2026-05-06T07:00:00.000Z"],
  [
    "a weekday that is another one in UTC",
    "2026-05-03T23:00:00Z",
    "WEEKLY",
    "02:00",
    "2026-05-04T00:00:00.000Z",
  ],
] as const)("the next time after %s", (_what, after, recurrence, localTime, expected) => {
  const reminder = { title: "Call", timeZone: "Europe/Berlin", localTime, recurrence, weekDay: 1 };
  const next = nextReminderTime(reminder, Date.parse(after));
  expect(new Date(next ?? 0).toISOString()).toBe(expected);
});
