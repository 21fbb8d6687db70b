/** A day of the edition's week; only today and those on which people rest or celebrate are listed. */
export interface BriefDay {
  readonly date: string;
  readonly isWeekend: boolean;
  readonly holiday?: string;
}

const DAYS = 7;
const DAY_MS = 24 * 60 * 60_000;

/** By month and day, and those that follow the moon by the Chinese calendar's. */
const HOLIDAYS: ReadonlyMap<string, string> = new Map([["1-1", "new-year"]]);
const CHINESE_HOLIDAYS: ReadonlyMap<string, string> = new Map([
  ["5-1", "labour-day"],
  ["10-1", "national-day"],
]);
const LUNAR_HOLIDAYS: ReadonlyMap<string, string> = new Map([
  ["1-1", "spring-festival"],
  ["5-5", "dragon-boat-festival"],
  ["8-15", "mid-autumn-festival"],
]);
const CHINESE_ZONES = ["Asia/Shanghai", "Asia/Urumqi", "Asia/Chongqing", "Asia/Harbin", "PRC"];

const monthAndDay = (time: number, timeZone: string, calendar = "gregory") => {
  const format = new Intl.DateTimeFormat(`en-u-ca-${calendar}`, {
    timeZone,
    month: "numeric",
    day: "numeric",
  });
  const parts = format.formatToParts(time);
  const valueOf = (type: string) => parts.find((part) => part.type === type)?.value;
  return `${valueOf("month")}-${valueOf("day")}`;
};

/** Empty only where the time zone is unknown, and with it the day. */
export function todayBriefEditionHolidays(now: number, timeZone: string): BriefDay[] {
  try {
    const isChinese = CHINESE_ZONES.includes(timeZone);
    const days = Array.from({ length: DAYS }, (_, index): BriefDay => {
      const time = now + index * DAY_MS;
      const weekday = new Intl.DateTimeFormat("en-US", { timeZone, weekday: "short" }).format(time);
      const day = monthAndDay(time, timeZone);
      const holiday =
        HOLIDAYS.get(day) ??
        (isChinese
          ? (CHINESE_HOLIDAYS.get(day) ?? LUNAR_HOLIDAYS.get(monthAndDay(time, timeZone, "chinese")))
          : undefined);
      return {
        date: new Intl.DateTimeFormat("en-CA", { timeZone, dateStyle: "short" }).format(time),
        isWeekend: weekday === "Sat" || weekday === "Sun",
        ...(holiday !== undefined && { holiday }),
      };
    });
    return days.filter(({ isWeekend, holiday }, index) => index === 0 || isWeekend || holiday !== undefined);
  } catch {
    return [];
  }
}
