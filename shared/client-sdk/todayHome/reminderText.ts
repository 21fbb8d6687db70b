import type { TodayReminder, TodayReminderMutation } from "./reminders.ts";
import type { Locale, Translate } from "@corvane/localization";
import { formatDate } from "@corvane/localization/intl.ts";

/** Shows a day or a time of day as it stands, whatever the zone of this computer. */
const inUtc = (locale: Locale, options: Intl.DateTimeFormatOptions, date: string) =>
  formatDate(date, locale, { ...options, timeZone: "UTC" });

function repeatText(reminder: TodayReminderMutation, locale: Locale, t: Translate): string {
  if (reminder.recurrence === "DAILY") return t("todayHome.remindersDaily");
  // 1 January 2024 was a Monday.
  if (reminder.recurrence === "WEEKLY")
    return inUtc(locale, { weekday: "long" }, `2024-01-0${reminder.weekDay}T00:00Z`);
  return inUtc(locale, { year: "numeric", month: "short", day: "numeric" }, `${reminder.localDate}T00:00Z`);
}

/** When a reminder comes, such as "Monday, 09:30". */
export const todayReminderScheduleSummary = (
  reminder: TodayReminderMutation,
  locale: Locale,
  t: Translate,
): string =>
  t("todayHome.reminderScheduleSummary", {
    repeat: repeatText(reminder, locale, t),
    time: inUtc(locale, { hour: "2-digit", minute: "2-digit" }, `2024-01-01T${reminder.localTime}Z`),
  });

/** What is written to make the same reminder again. */
export const reminderMutationOf = ({
  id: _id,
  version: _version,
  nextFireAt: _next,
  ...mutation
}: TodayReminder): TodayReminderMutation => mutation;
