import type { TodayReminder } from "@corvane/client-sdk/todayHome/reminders.ts";

/** Something that comes by itself, at a time in epoch milliseconds. */
export interface NextTime {
  readonly id: string;
  readonly at: number;
  readonly title: string;
}

/** What is still to come, the soonest first. */
export const nextTimes = (
  reminders: readonly TodayReminder[],
  now: number,
  others: readonly NextTime[] = [],
): readonly NextTime[] =>
  reminders
    .flatMap(({ id, title, nextFireAt }) =>
      nextFireAt === undefined ? [] : { id, title, at: Date.parse(nextFireAt) },
    )
    .concat(others)
    .filter(({ at }) => at > now)
    .sort((one, other) => one.at - other.at);
