import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { integer, matching } from "../validation/schemas.ts";
import { isString, isUuid } from "../validation/values.ts";

/** What usage is summed up by. ORIGIN is the person in whose name a model was called. */
export const USAGE_ATTRIBUTIONS = ["ORIGIN", "AGENT", "PROJECT", "RUNTIME", "MODEL"] as const;
export type UsageAttribution = (typeof USAGE_ATTRIBUTIONS)[number];

/** RUN is an agent's work in the background, PLATFORM what the workspace itself asks a model for. */
export const USAGE_SOURCES = ["WORKBENCH", "MESSAGE", "ASSISTANT", "RUN", "PLATFORM"] as const;
export type UsageSource = (typeof USAGE_SOURCES)[number];

export const USAGE_SORTS = ["cost", "tokens", "time"] as const;
export type UsageSort = (typeof USAGE_SORTS)[number];

export const MAX_USAGE_DAYS = 366;

const DAY_MS = 86_400_000;

/** A real calendar day. */
export const isCalendarDate = (value: unknown): value is string =>
  isString(value) &&
  /^\d{4}-\d\d-\d\d$/.test(value) &&
  !Number.isNaN(Date.parse(value)) &&
  new Date(value).toISOString().startsWith(value);

export function isUsageRange(from: string, to: string): boolean {
  const days = (Date.parse(to) - Date.parse(from)) / DAY_MS;
  return days >= 1 && days <= MAX_USAGE_DAYS;
}

export function isTimeZone(zone: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
    return zone.length <= 100;
  } catch {
    return false;
  }
}

/**
 * It covers the days from `from` to the one before `to`. With an `entityId` only what that person, agent, project,
 * runtime or model has used counts; `module` then says which of them it is.
 */
const querySchema = z.lazy(() =>
  z
    .strictObject({
      from: matching(isCalendarDate),
      to: matching(isCalendarDate),
      zone: z.string().check(z.refine(isTimeZone)),
      module: z.enum(["ALL", ...USAGE_ATTRIBUTIONS]),
      source: z.enum(["ALL", ...USAGE_SOURCES]),
      attribution: z.enum(USAGE_ATTRIBUTIONS),
      search: z.string().check(z.maxLength(200)),
      /** All prices are in US dollars. */
      currency: z.enum(["", "USD"]),
      sort: z.enum(USAGE_SORTS),
      direction: z.enum(["asc", "desc"]),
      page: integer(1, 1_000_000),
      pageSize: integer(1, 100),
      locale: z.string().check(z.maxLength(20)),
      view: z.literal("entities"),
      entityId: z.optional(z.string().check(z.minLength(1), z.maxLength(500))),
    })
    .check(
      z.refine(({ from, to }) => isUsageRange(from, to)),
      z.refine(({ module, entityId = "" }) =>
        module === "ALL" ? entityId === "" : module === "MODEL" ? entityId !== "" : isUuid(entityId),
      ),
    ),
);

export type UsageReportQuery = Readonly<z.infer<typeof querySchema>>;

export const USAGE_QUERY_INVALID = "USAGE_REPORT_QUERY_INVALID";

export const validateUsageReportQuery = (value: unknown): UsageReportQuery =>
  parse(querySchema, value, USAGE_QUERY_INVALID);

/** The calendar date in a time zone, so many days later. */
export function dateIn(timeZone: string, now: Date, days: number): string {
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
