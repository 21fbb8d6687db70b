import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { scheduleText } from "@corvane/client-sdk/schedules/scheduleText.ts";
import { timeZoneLabel, type Formatter, type Locale, type Translate } from "@corvane/localization";
import type { Schedule } from "./ScheduleField.tsx";

/** "Weekdays at 9:00 AM", with the time zone where it isn't this computer's. */
export function zonedScheduleText(
  { schedule, timezone }: Schedule,
  t: Translate,
  format: Formatter,
  locale: Locale,
  text = scheduleText(schedule, timezone, t, format),
): string {
  return timezone === localTimeZone() ? text : `${text} (${timeZoneLabel(locale, timezone)})`;
}
