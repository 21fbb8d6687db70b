/** Days and times as models are told them: they don't know which day it is, and miscount weekdays. */

/** Such as "Thursday, 2026-12-31". */
export function dayForModels(time: number, timeZone: string | undefined): string {
  const day = new Date(time);
  const weekday = day.toLocaleDateString("en-US", { timeZone, weekday: "long" });
  // In this locale it reads so.
  return `${weekday}, ${day.toLocaleDateString("sv-SE", { timeZone })}`;
}

export const WEEKDAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

/** The user's own day in the same way, without the system's formatter, which takes long to load. */
export const localDay = (time: Date): string => `${WEEKDAYS[time.getDay()]}, ${localTime(time).slice(0, 10)}`;

/** Such as "Thu, 2026-12-31, 17:05", for many of them. */
export function timesForModels(timeZone?: string): (time: number | string) => string {
  const times = new Intl.DateTimeFormat("en-CA", {
    timeZone,
    weekday: "short",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
  return (time) => times.format(new Date(time));
}

/**
 * Such as "2026-12-31T17:05+08:00", which programs read, too. The user's own: while it is early in Shanghai, UTC has
 * yesterday's date.
 */
export function localTime(time: Date): string {
  const minutes = -time.getTimezoneOffset();
  const local = new Date(time.getTime() + minutes * 60_000).toISOString().slice(0, 16);
  const twoDigits = (value: number) => String(Math.trunc(Math.abs(value))).padStart(2, "0");
  return `${local}${minutes < 0 ? "-" : "+"}${twoDigits(minutes / 60)}:${twoDigits(minutes % 60)}`;
}
