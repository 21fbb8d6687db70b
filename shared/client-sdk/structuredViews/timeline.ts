import { createFormatter, type Locale, type Translate } from "@corvane/localization";

/** The first and last day of a year, month or day, as midnight UTC. */
export function parseTimelineDate(value: unknown): { first: number; last: number } | undefined {
  const [, year, month, day] =
    (typeof value === "string" && /^(\d{4})(?:-(\d\d)(?:-(\d\d))?)?$/.exec(value)) || [];
  if (!year || year === "0000") return undefined;
  const iso = `${year}-${month ?? "01"}-${day ?? "01"}`;
  const first = new Date(iso);
  if (Number.isNaN(first.getTime()) || !first.toISOString().startsWith(iso)) return undefined;
  const last = day ? first.getTime() : new Date(first).setUTCMonth(month ? Number(month) : 12, 0);
  return { first: first.getTime(), last };
}

export interface TimelinePeriod {
  readonly start: string;
  /** A date, or "present". */
  readonly end?: string | undefined;
}

export function formatTimelinePeriod({ start, end }: TimelinePeriod, locale: Locale, t: Translate): string {
  const format = (date: string) => {
    const parsed = parseTimelineDate(date);
    if (!parsed) return date;
    return createFormatter(locale).date(parsed.first, {
      timeZone: "UTC",
      year: "numeric",
      ...(date.length > 4 && { month: "short" }),
      ...(date.length > 7 && { day: "numeric" }),
    });
  };
  if (end === undefined) return format(start);
  return t("desktop.workbench.visualization.timeline.range", {
    start: format(start),
    end: end === "present" ? t("desktop.workbench.visualization.timeline.present") : format(end),
  });
}
