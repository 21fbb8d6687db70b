import { Cron } from "croner";

export const localTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The next times of a schedule; none if it is malformed or never due. */
export function nextScheduledTimes(
  schedule: string,
  timezone: string,
  count = 1,
  after = new Date(),
): Date[] {
  if (schedule.trim().split(/\s+/).length !== 5) return [];
  try {
    return new Cron(schedule.trim(), { timezone }).nextRuns(count, after);
  } catch {
    // The parser's messages are for developers.
    return [];
  }
}

/** The last day of what is to be done only once; undefined for a schedule that is never due. */
export function endOfOnlyTime(schedule: string, timezone: string): string | undefined {
  const [first, second] = nextScheduledTimes(schedule, timezone, 2);
  if (!first) return undefined;
  const endOfDay = new Date(first).setHours(23, 59, 59, 0);
  return new Date(Math.min(endOfDay, second?.getTime() ?? endOfDay)).toISOString();
}

/** Whether both fall on the same date in the time zone; false for a time or a zone that doesn't exist. */
export function isSameDay(
  one: string | number,
  other: string | number,
  timeZone: string | undefined,
): boolean {
  try {
    const format = new Intl.DateTimeFormat("en-US", { timeZone, dateStyle: "short" });
    return format.format(new Date(one)) === format.format(new Date(other));
  } catch {
    return false;
  }
}
