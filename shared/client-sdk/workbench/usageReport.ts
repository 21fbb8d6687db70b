/** The usage report query. It covers the days from `from` to the one before `to`. */
export interface UsageReportQuery {
  readonly from: string;
  readonly to: string;
  readonly zone: string;
  readonly module: string;
  readonly source: string;
  readonly attribution: string;
  readonly search: string;
  readonly currency: string;
  readonly sort: string;
  readonly direction: "asc" | "desc";
  readonly page: number;
  readonly pageSize: number;
  readonly locale: string;
  readonly view: string;
}

/** The calendar date in a time zone, so many days later. */
function dateIn(timeZone: string, now: Date, days: number): string {
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone,
    year: "numeric",
    month: "numeric",
    day: "numeric",
  }).formatToParts(now);
  const part = (type: string) => Number(parts.find((each) => each.type === type)?.value);
  return new Date(Date.UTC(part("year"), part("month") - 1, part("day") + days)).toISOString().slice(0, 10);
}

/** The 30 days that end today. */
export const defaultUsageReportQuery = (
  locale = "zh-CN",
  zone = "Asia/Shanghai",
  now = new Date(),
): UsageReportQuery => ({
  from: dateIn(zone, now, -29),
  to: dateIn(zone, now, 1),
  zone,
  module: "ALL",
  source: "ALL",
  attribution: "ORIGIN",
  search: "",
  currency: "",
  sort: "tokens",
  direction: "desc",
  page: 1,
  pageSize: 10,
  locale,
  view: "entities",
});
