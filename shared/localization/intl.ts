/** Dates, times, numbers and lists as users read them. An unreadable date formats as an empty string. */
import type { Locale } from "./locales.ts";
import { systemTimeZone } from "./timeZone.ts";

export type DateInput = Date | number | string;

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const BYTE_UNITS = ["B", "KB", "MB", "GB", "TB"];

/** Constructing a formatter costs about a hundred times as much as using it. */
function cached<Options, Formatter>(
  create: (locale: Locale, options?: Options) => Formatter,
  place: () => string = () => "",
) {
  const formatters = new Map<string, Formatter>();
  return (locale: Locale, options?: Options): Formatter => {
    const key = `${locale}${place()}${JSON.stringify(options)}`;
    const formatter = formatters.get(key) ?? create(locale, options);
    formatters.set(key, formatter);
    return formatter;
  };
}

/** As `timeStyle` writes the hour: "09:05" in Chinese, but "9:05" elsewhere. */
const withHour = (locale: Locale, options: Intl.DateTimeFormatOptions = {}): Intl.DateTimeFormatOptions =>
  options.hour ? { ...options, hour: locale === "zh-CN" ? "2-digit" : "numeric" } : options;
/** Japanese writes "12月27日(日)": in full, the weekday would run into the day. */
const withWeekday = (locale: Locale, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormatOptions =>
  locale === "ja-JP" && options.weekday === "long" && options.day
    ? { ...options, weekday: "short" }
    : options;
const dates = cached(
  (locale, options?: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, withWeekday(locale, withHour(locale, options))),
  // A formatter keeps the zone in which it was made.
  systemTimeZone,
);
const numbers = cached(
  (locale, options?: Intl.NumberFormatOptions) => new Intl.NumberFormat(locale, options),
);
const relativeTimes = cached(
  (locale, style?: Intl.RelativeTimeFormatStyle) =>
    new Intl.RelativeTimeFormat(locale, { numeric: "auto", ...(style && { style }) }),
);
const plurals = cached((locale) => new Intl.PluralRules(locale));
const lists = cached((locale) => new Intl.ListFormat(locale));
const collators = cached((locale) => new Intl.Collator(locale, { numeric: true }));

export const pluralCategory = (count: number, locale: Locale) => plurals(locale).select(count);

export const formatNumber = (value: number, locale: Locale, options?: Intl.NumberFormatOptions): string =>
  numbers(locale, options).format(value);

/** As it was given, without groups or exponents: it may be a year, a rate or a code. */
export const plainNumber = (value: number): string =>
  formatNumber(value, "en-US", { useGrouping: false, maximumFractionDigits: 100 });

const yearBeside = (date: Date | number, now: number) =>
  new Date(date).getFullYear() === new Date(now).getFullYear() ? undefined : "numeric";

/** Without its year, a day reads as this year's. Who leaves out the year on purpose says so. */
const withYear = (date: Date, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormatOptions =>
  options.month && options.day && !Object.hasOwn(options, "year")
    ? { year: yearBeside(date, Date.now()), ...options }
    : options;

export function formatDate(
  value: DateInput,
  locale: Locale,
  options: Intl.DateTimeFormatOptions = { dateStyle: "medium" },
): string {
  // A calendar date has no time zone: read as UTC it would show the day before in the Americas.
  const isCalendarDate = typeof value === "string" && /^\d{4}-\d\d-\d\d$/.test(value);
  const date = new Date(isCalendarDate ? `${value}T00:00` : value);
  return Number.isNaN(date.getTime()) ? "" : dates(locale, withYear(date, options)).format(date);
}

/** "China Standard Time" for Asia/Shanghai; the id itself for a zone that this computer does not know. */
export function timeZoneLabel(locale: Locale, timeZone: string): string {
  try {
    const parts = new Intl.DateTimeFormat(locale, { timeZone, timeZoneName: "longGeneric" }).formatToParts();
    return parts.find(({ type }) => type === "timeZoneName")?.value ?? timeZone;
  } catch {
    return timeZone;
  }
}

const startOfDay = (time: number) => new Date(time).setHours(0, 0, 0, 0);

/** The platform says only "今" and "지금", which stand oddly on their own for what has happened. */
const JUST_NOW: Partial<Record<Locale, string>> = { "ja-JP": "たった今", "ko-KR": "방금" };

/** "now", "5 minutes ago", "yesterday", "in 3 days"; the date once it is a week away. */
function formatRelativeTime(
  value: DateInput,
  locale: Locale,
  now: number,
  style?: Intl.RelativeTimeFormatStyle,
): string {
  const time = new Date(value).getTime();
  if (Number.isNaN(time)) return "";
  const offset = time - now;
  const formatter = relativeTimes(locale, style);
  if (Math.abs(offset) < MINUTE_MS) return (offset <= 0 && JUST_NOW[locale]) || formatter.format(0, "second");
  if (Math.abs(offset) < HOUR_MS) return formatter.format(Math.trunc(offset / MINUTE_MS), "minute");
  if (Math.abs(offset) < DAY_MS) return formatter.format(Math.trunc(offset / HOUR_MS), "hour");
  const days = Math.round((startOfDay(time) - startOfDay(now)) / DAY_MS);
  return Math.abs(days) < 7 ? formatter.format(days, "day") : formatDate(time, locale);
}

/** Standing alone, where the short "日" of a Sunday would read as "day". */
const weekdayOf = (time: number, locale: Locale) =>
  formatDate(time, locale, { weekday: locale === "ja-JP" || locale === "ko-KR" ? "long" : "short" });

/** For lists: the time today, then "Yesterday", the weekday, and the day once it is a week away. */
function formatListTime(value: DateInput, locale: Locale, now: number): string {
  const time = new Date(value).getTime();
  if (Number.isNaN(time)) return "";
  const days = Math.round((startOfDay(time) - startOfDay(now)) / DAY_MS);
  if (days === 0) return formatDate(time, locale, { hour: "2-digit", minute: "2-digit" });
  if (Math.abs(days) === 1) {
    const day = relativeTimes(locale).format(days, "day");
    return day.charAt(0).toLocaleUpperCase(locale) + day.slice(1);
  }
  if (Math.abs(days) < 7) return weekdayOf(time, locale);
  return formatDate(time, locale, { year: yearBeside(time, now), month: "short", day: "numeric" });
}

/** Within a sentence: "today 4:05 PM", "tomorrow 9:30 AM", "Fri 9:30 AM"; the date once it is a week away. */
function formatDayTime(value: DateInput, locale: Locale, now: number): string {
  const time = new Date(value).getTime();
  if (Number.isNaN(time)) return "";
  const days = Math.round((startOfDay(time) - startOfDay(now)) / DAY_MS);
  const clock = { hour: "2-digit", minute: "2-digit" } as const;
  if (Math.abs(days) >= 7)
    return formatDate(time, locale, {
      year: yearBeside(time, now),
      month: "short",
      day: "numeric",
      ...clock,
    });
  const day = Math.abs(days) <= 1 ? relativeTimes(locale).format(days, "day") : weekdayOf(time, locale);
  return `${day} ${formatDate(time, locale, clock)}`;
}

function formatBytes(bytes: number, locale: Locale): string {
  let [value, unit] = [bytes, 0];
  while (Math.round(value) >= 1024 && unit < BYTE_UNITS.length - 1) [value, unit] = [value / 1024, unit + 1];
  return `${formatNumber(value, locale, { maximumFractionDigits: value < 100 ? 1 : 0 })} ${BYTE_UNITS[unit]}`;
}

/** The two largest units: "350 ms", "42 sec", "3 min 5 sec", "2 hr 10 min". */
function formatDuration(milliseconds: number, locale: Locale): string {
  const part = (value: number, unit: string) => formatNumber(value, locale, { style: "unit", unit });
  if (milliseconds <= 0) return part(0, "second");
  if (milliseconds < 1000) return part(Math.round(milliseconds), "millisecond");
  const parts = [
    [Math.floor(milliseconds / DAY_MS), "day"],
    [Math.floor(milliseconds / HOUR_MS) % 24, "hour"],
    [Math.floor(milliseconds / MINUTE_MS) % 60, "minute"],
    [Math.floor(milliseconds / 1000) % 60, "second"],
  ] as const;
  const first = parts.findIndex(([value]) => value > 0);
  return parts
    .slice(first, first + 2)
    .filter(([value]) => value > 0)
    .map(([value, unit]) => part(value, unit))
    .join(" ");
}

export function createFormatter(locale: Locale) {
  return {
    date: (value: DateInput, options?: Intl.DateTimeFormatOptions) => formatDate(value, locale, options),
    time: (value: DateInput) => formatDate(value, locale, { timeStyle: "short" }),
    dateTime: (value: DateInput) => formatDate(value, locale, { dateStyle: "medium", timeStyle: "short" }),
    relativeTime: (value: DateInput, now = Date.now(), style?: Intl.RelativeTimeFormatStyle) =>
      formatRelativeTime(value, locale, now, style),
    listTime: (value: DateInput, now = Date.now()) => formatListTime(value, locale, now),
    dayTime: (value: DateInput, now = Date.now()) => formatDayTime(value, locale, now),
    duration: (milliseconds: number) => formatDuration(milliseconds, locale),
    number: (value: number, options?: Intl.NumberFormatOptions) => formatNumber(value, locale, options),
    /** What others have measured or set. `number` rounds, for the product's own counts. */
    exactNumber: (value: number) => formatNumber(value, locale, { maximumFractionDigits: 20 }),
    /** "1.2K", "1.2万". */
    compactNumber: (value: number) =>
      formatNumber(value, locale, { notation: "compact", maximumFractionDigits: 1 }),
    /** Takes a ratio: 0.25 is "25%". */
    percent: (ratio: number) => formatNumber(ratio, locale, { style: "percent", maximumFractionDigits: 1 }),
    /** Calls of models cost fractions of a cent, and so may their limits. */
    currency: (amount: number, currency: string) =>
      formatNumber(amount, locale, { style: "currency", currency, maximumFractionDigits: 4 }),
    bytes: (bytes: number) => formatBytes(bytes, locale),
    list: (items: Iterable<string>) => lists(locale).format(items),
    /** Sort order for names. */
    compare: (first: string, second: string) => collators(locale).compare(first, second),
  };
}

export type Formatter = ReturnType<typeof createFormatter>;
