/*
 * Turns a message's timestamp string into the labels a chat shows: a time label per message, a
 * label for the line between days, and a key that tells days apart. Both label functions compare
 * local midnights from `startOfDay`, so "today" and "yesterday" follow the reader's calendar and
 * not a span of 24 hours. Callers may pass `now` to fix the moment of comparison.
 */
import type { Translate } from "@corvane/localization";
import { formatDate } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization/locales.ts";

const TIME = { hour: "2-digit", minute: "2-digit" } as const;
const DAY = { month: "short", day: "numeric" } as const;

/**
 * The Date constructor rolls days over: on 1 March, one day before is day 0, the last of February.
 * Going by calendar fields also stays right on days of 23 or 25 hours.
 */
const startOfDay = (date: Date, daysBefore = 0): number =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBefore).getTime();

/** When a message was written: the time, with the day for earlier ones, and the year for those of a year ago. */
export function messageTimeLabel(value: string, locale: Locale, t: Translate, now = new Date()): string {
  const date = new Date(value);
  // An unreadable timestamp gives an empty label.
  if (Number.isNaN(date.getTime())) return "";
  const time = formatDate(date, locale, TIME);
  const day = startOfDay(date);
  if (day === startOfDay(now)) return t("groupChat.time.today", { time });
  if (day === startOfDay(now, 1)) return t("groupChat.time.yesterday", { time });
  // The year appears from the same date a year ago backwards: on 10 May 2025, a message of 10 May
  // 2024 shows it and one of 11 May 2024 doesn't.
  const yearAgo = new Date(now.getFullYear() - 1, now.getMonth(), now.getDate()).getTime();
  return formatDate(date, locale, { ...DAY, ...TIME, year: day <= yearAgo ? "numeric" : undefined });
}

/**
 * Equal for two timestamps of the same local day, whatever their times.
 */
export const dayKey = (value: string): string => new Date(value).toDateString();

/** The line between two days. */
export function dayLabel(value: string, locale: Locale, t: Translate, now = new Date()): string {
  const date = new Date(value);
  const day = startOfDay(date);
  if (day === startOfDay(now)) return t("groupChat.day.today");
  if (day === startOfDay(now, 1)) return t("groupChat.day.yesterday");
  // Here the calendar year decides, unlike in `messageTimeLabel`: on 2 January, 30 December
  // already carries its year.
  const year = date.getFullYear() === now.getFullYear() ? undefined : "numeric";
  return formatDate(date, locale, { year, month: "long", day: "numeric", weekday: "long" });
}
