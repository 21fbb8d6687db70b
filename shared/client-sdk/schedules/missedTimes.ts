import type { Formatter, Translate } from "@corvane/localization";

/** Due times that passed while the control plane wasn't running, and for which nothing was started. */
export interface MissedTimes {
  readonly first: string;
  readonly last: string;
  readonly count: number;
}

/** From here on they aren't counted. */
export const MAX_COUNTED_MISSES = 1000;

export function missedTimesText(
  { first, last, count }: MissedTimes,
  t: Translate,
  format: Formatter,
  timeZone?: string,
): string {
  const time = (value: string) => format.date(value, { dateStyle: "medium", timeStyle: "short", timeZone });
  return count === 1
    ? t("schedule.missed.once", { time: time(first) })
    : t("schedule.missed.several", { count, first: time(first), last: time(last) });
}
