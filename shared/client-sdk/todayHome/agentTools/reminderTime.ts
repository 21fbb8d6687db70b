import { present } from "../../validation/values.ts";
import { wallClock } from "../nextTime.ts";
import { parseTodayReminderMutation, type TodayReminderMutation } from "../reminders.ts";
import type { ReminderWish } from "./inputs.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

const dateOf = (wall: number) => new Date(wall).toISOString().slice(0, 10);
const timeOf = (wall: number) => new Date(wall).toISOString().slice(11, 16);

/** The next day with such a date; the 29th of February can be years away. */
function nextWith(date: string, wallNow: number): string {
  for (let days = 0; days < 9 * 366; days += 1) {
    const day = dateOf(wallNow + days * DAY_MS);
    if (day.endsWith(date)) return day;
  }
  return date;
}

const scheduleOf = (reminder: TodayReminderMutation) => [
  reminder.recurrence,
  reminder.timeZone,
  reminder.localTime,
  reminder.recurrence === "ONCE" ? reminder.localDate : undefined,
  reminder.recurrence === "WEEKLY" ? reminder.weekDay : undefined,
];

/** The same text for two reminders that remind of the same at the same times. */
export const reminderKey = (reminder: TodayReminderMutation): string =>
  JSON.stringify([reminder.title, ...scheduleOf(reminder)]);

/**
 * The reminder that is meant. "At nine" is the next nine o'clock, "on Monday at nine" the next Monday, and
 * "in ten minutes" is counted here, because a model doesn't know what time it is.
 */
export function completeReminder(
  wish: ReminderWish,
  base: TodayReminderMutation | undefined,
  usualTimeZone: string,
  now: number,
): TodayReminderMutation {
  const timeZone = wish.timeZone ?? base?.timeZone ?? usualTimeZone;
  const title = wish.title ?? base?.title;
  const wallAt = wallClock(timeZone);
  const wallNow = wallAt(now);
  if (wish.inMinutes !== undefined) {
    // Rounded up, so that it never comes early.
    const wall = wallAt(now + wish.inMinutes * MINUTE_MS + MINUTE_MS - 1);
    const fields = { title, timeZone, recurrence: "ONCE", localDate: dateOf(wall), localTime: timeOf(wall) };
    return parseTodayReminderMutation(fields);
  }
  const localTime = wish.time ?? base?.localTime;
  if (localTime === undefined) throw new Error("TODAY_REMINDER_TIME_MISSING");
  const recurrence =
    wish.recurrence ??
    ((wish.date ?? wish.inDays ?? wish.inWeeks) === undefined ? base?.recurrence : undefined) ??
    ("ONCE" as const);
  const weekDay = wish.weekDay ?? (base?.recurrence === "WEEKLY" ? base.weekDay : undefined);
  const today = new Date(wallNow).getUTCDay() || 7;
  const isOver = localTime <= timeOf(wallNow);
  const daysUntil = weekDay === undefined ? Number(isOver) : (weekDay - today + 7) % 7 || (isOver ? 7 : 0);
  const kept = base?.recurrence === "ONCE" && wish.weekDay === undefined ? base.localDate : "";
  const isKept = `${kept} ${localTime}` > `${dateOf(wallNow)} ${timeOf(wallNow)}`;
  // "Wednesday of next week" is another day than the next Wednesday.
  // Some models give 0 for what they don't mean.
  const ownDays = wish.inDays === 0 && wish.weekDay !== undefined ? undefined : wish.inDays;
  const inDays = wish.inWeeks ? wish.inWeeks * 7 + (weekDay ?? today) - today : ownDays;
  const day = inDays === undefined ? undefined : dateOf(wallNow + inDays * DAY_MS);
  // One with its year may be over, which the member is told.
  const date = wish.date !== undefined && wish.date.length < 10 ? nextWith(wish.date, wallNow) : wish.date;
  const localDate = date ?? day ?? (isKept ? kept : dateOf(wallNow + daysUntil * DAY_MS));
  return parseTodayReminderMutation(
    present({
      title,
      timeZone,
      recurrence,
      localTime,
      localDate: recurrence === "ONCE" ? localDate : undefined,
      weekDay: recurrence === "WEEKLY" ? (weekDay ?? today) : undefined,
    }),
  );
}
