import type { Formatter, Translate } from "@corvane/localization";
import { nextScheduledTimes } from "../automations/schedule.ts";
import { LAST_DAY, parseSchedulePattern, skipsMonths } from "./pattern.ts";

/** A Sunday. */
const WEEK_START = [2023, 0, 1] as const;

export const weekdayName = (format: Formatter, day: number, weekday: "short" | "long" = "short"): string =>
  format.date(new Date(WEEK_START[0], WEEK_START[1], WEEK_START[2] + day), { weekday });

const UPCOMING = 3;

/** "Mon, Jul 6, 9:00 AM and Mon, Aug 3, 9:00 AM"; empty for a schedule that never comes due. */
export const upcomingTimesText = (
  schedule: string,
  timeZone: string,
  format: Formatter,
  count = UPCOMING,
  after?: Date,
): string =>
  format.list(
    nextScheduledTimes(schedule, timeZone, count, after).map((time) =>
      format.date(time, {
        month: "short",
        day: "numeric",
        weekday: "short",
        hour: "numeric",
        minute: "2-digit",
        timeZone,
      }),
    ),
  );

/** "Weekdays at 9:00 AM", "Every 30 minutes"; the next times of one that has no words. */
export function scheduleText(schedule: string, timeZone: string, t: Translate, format: Formatter): string {
  const pattern = parseSchedulePattern(schedule);
  const { kind, interval, minute, hour, weekdays, dayOfMonth } = pattern;
  const time = format.time(new Date(...WEEK_START, hour, minute));
  switch (kind) {
    case "MINUTES":
      return t("schedule.text.MINUTES", { interval });
    case "HOURLY":
      return minute === 0 ? t("schedule.kind.HOURLY") : t("schedule.text.HOURLY", { minute });
    case "WEEKLY":
      return t("schedule.text.WEEKLY", {
        days: format.list(weekdays.map((day) => weekdayName(format, day))),
        time,
      });
    case "MONTHLY":
      if (dayOfMonth === LAST_DAY) return t("schedule.text.lastDay", { time });
      return t(skipsMonths(pattern) ? "schedule.text.lateDay" : "schedule.text.MONTHLY", {
        day: dayOfMonth,
        time,
      });
    case "CUSTOM": {
      const times = upcomingTimesText(schedule, timeZone, format);
      return times ? t("schedule.next", { times }) : t("schedule.text.CUSTOM");
    }
    case "DAILY":
    case "WEEKDAYS":
      return t(`schedule.text.${kind}`, { time });
  }
}
