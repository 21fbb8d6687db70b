/*
 * Turns a timestamp into a short age or a local date.
 */
import type { Locale, Translate } from "@corvane/localization";

const DAY_MS = 86_400_000;
const MAX_RELATIVE_DAYS = 29;

export function squadDate(value: string | undefined, locale: Locale, t: Translate, now = Date.now()): string {
  if (!value) return "—";
  const time = Date.parse(value);
  if (Number.isNaN(time)) return value;
  // Counts full 24-hour spans, not calendar days: 29.9 days gives 29, still relative; 30 gives a
  // date. Future times count as today.
  const days = Math.max(0, Math.floor((now - time) / DAY_MS));
  if (days === 0) return t("squads.today");
  return days <= MAX_RELATIVE_DAYS
    ? t("squads.daysAgo", { days })
    : new Date(time).toLocaleDateString(locale);
}
