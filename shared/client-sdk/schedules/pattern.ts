/** A schedule as people set it. Each kind reads only the fields that it needs; the others keep their values. */
export const SCHEDULE_KINDS = [
  "MINUTES",
  "HOURLY",
  "DAILY",
  "WEEKDAYS",
  "WEEKLY",
  "MONTHLY",
  "CUSTOM",
] as const;
export type ScheduleKind = (typeof SCHEDULE_KINDS)[number];

export const MINUTE_INTERVALS = [5, 10, 15, 20, 30] as const;

/** Of a month, as CRON names it. */
export const LAST_DAY = "L";

export interface SchedulePattern {
  readonly kind: ScheduleKind;
  /** For "MINUTES". */
  readonly interval: number;
  readonly minute: number;
  readonly hour: number;
  /** From 0 for Sunday to 6. */
  readonly weekdays: readonly number[];
  readonly dayOfMonth: number | typeof LAST_DAY;
  /** Five CRON fields, for "CUSTOM". */
  readonly expression: string;
}

const DEFAULTS: Omit<SchedulePattern, "kind" | "expression"> = {
  interval: 30,
  minute: 0,
  hour: 9,
  weekdays: [1],
  dayOfMonth: 1,
};

const WHOLE = /^\d{1,2}$/;

/** Undefined for what isn't a list of days and ranges. */
function readWeekdays(field: string): number[] | undefined {
  const days = new Set<number>();
  for (const part of field.split(",")) {
    const [, from, to = from] = /^([0-7])(?:-([0-7]))?$/.exec(part) ?? [];
    if (from === undefined || Number(to) < Number(from)) return undefined;
    for (let day = Number(from); day <= Number(to); day += 1) days.add(day % 7);
  }
  return [...days].toSorted((one, other) => one - other);
}

/** Whether it leaves out the months that don't have its day. */
export const skipsMonths = ({ kind, dayOfMonth }: SchedulePattern): boolean =>
  kind === "MONTHLY" && dayOfMonth !== LAST_DAY && dayOfMonth > 28;

export function parseSchedulePattern(schedule: string): SchedulePattern {
  const expression = schedule.trim().split(/\s+/).join(" ");
  const custom = { ...DEFAULTS, kind: "CUSTOM", expression } as const;
  const [minute = "", hour = "", day = "", month, weekday = "", ...rest] = expression.split(" ");
  if (month !== "*" || rest.length > 0) return custom;
  const isEveryDay = day === "*" && weekday === "*";
  const interval = Number(/^\*\/(\d+)$/.exec(minute)?.[1]);
  if (isEveryDay && hour === "*" && MINUTE_INTERVALS.some((each) => each === interval))
    return { ...custom, kind: "MINUTES", interval };
  if (!WHOLE.test(minute) || Number(minute) > 59) return custom;
  const hourly = { ...custom, minute: Number(minute) };
  if (hour === "*") return isEveryDay ? { ...hourly, kind: "HOURLY" } : custom;
  if (!WHOLE.test(hour) || Number(hour) > 23) return custom;
  const daily = { ...hourly, hour: Number(hour) };
  if (isEveryDay) return { ...daily, kind: "DAILY" };
  if (day === "*") {
    const weekdays = readWeekdays(weekday);
    if (!weekdays) return custom;
    return weekdays.join() === "1,2,3,4,5"
      ? { ...daily, kind: "WEEKDAYS" }
      : { ...daily, kind: "WEEKLY", weekdays };
  }
  const isDay = WHOLE.test(day) && Number(day) >= 1 && Number(day) <= 31;
  const dayOfMonth = day === LAST_DAY ? LAST_DAY : isDay ? Number(day) : undefined;
  return weekday === "*" && dayOfMonth !== undefined ? { ...daily, kind: "MONTHLY", dayOfMonth } : custom;
}

/** Five CRON fields. Empty while no weekday is chosen. */
export function formatSchedulePattern(pattern: SchedulePattern): string {
  const { kind, interval, minute, hour, weekdays, dayOfMonth, expression } = pattern;
  if (kind === "CUSTOM") return expression;
  if (kind === "MINUTES") return `*/${interval} * * * *`;
  if (kind === "HOURLY") return `${minute} * * * *`;
  const time = `${minute} ${hour}`;
  if (kind === "DAILY") return `${time} * * *`;
  if (kind === "WEEKDAYS") return `${time} * * 1-5`;
  if (kind === "MONTHLY") return `${time} ${dayOfMonth} * *`;
  return weekdays.length > 0 ? `${time} * * ${weekdays.join(",")}` : "";
}
