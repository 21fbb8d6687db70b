/*
 * Translates between the schedule field's text and a trigger's cron expression, which has a
 * leading field for the seconds.
 */
import { buildOrchestrationCronExpression } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { parseSchedulePattern } from "@corvane/client-sdk/schedules/pattern.ts";

/** Triggers count seconds as well; the schedule field doesn't. */
export function triggerExpression(schedule: string): string {
  const { kind, interval, minute, hour, weekdays, dayOfMonth, expression } = parseSchedulePattern(schedule);
  if (kind === "CUSTOM") return `0 ${expression}`;
  // The builder gets weekdays as a weekly schedule on days 1-5.
  const isWeekdays = kind === "WEEKDAYS";
  return buildOrchestrationCronExpression({
    frequency: isWeekdays ? "WEEKLY" : kind,
    interval,
    minute,
    time: `${hour}:${minute}`,
    weekday: isWeekdays ? "1-5" : weekdays.join(","),
    monthDay: dayOfMonth,
  });
}

/** The same without the seconds. */
export const scheduleOf = (expression: unknown): string => {
  const fields = isString(expression) ? expression.trim().split(/\s+/) : [];
  // "0 0 9 * * *" has six fields and gives "0 9 * * *". Other counts keep all their fields, and
  // anything but a string gives "".
  return (fields.length === 6 ? fields.slice(1) : fields).join(" ");
};
