import { isCalendarDate } from "../usage/reportQuery.ts";

/** Times as people say them, in all four languages: "明天下午三点半", "tomorrow at 3:30 pm", "10分後", "내일 9시". */

export interface When {
  readonly time?: string;
  readonly inMinutes?: number;
  readonly inDays?: number;
  /** Such as "2027-01-05", without the year or the month if it wasn't said. */
  readonly date?: string;
  /** 1 for Monday. */
  readonly weekDay?: number;
  /** 1 for a day of next week. */
  readonly inWeeks?: number;
  readonly recurrence?: "DAILY" | "WEEKLY";
}

const HAN = "〇一二三四五六七八九";
const WORDS = [
  "one",
  "two",
  "three",
  "four",
  "five",
  "six",
  "seven",
  "eight",
  "nine",
  "ten",
  "eleven",
  "twelve",
];
const WEEK = [
  ["周一", "星期一", "礼拜一", "monday", "月曜", "월요일"],
  ["周二", "星期二", "礼拜二", "tuesday", "火曜", "화요일"],
  ["周三", "星期三", "礼拜三", "wednesday", "水曜", "수요일"],
  ["周四", "星期四", "礼拜四", "thursday", "木曜", "목요일"],
  ["周五", "星期五", "礼拜五", "friday", "金曜", "금요일"],
  ["周六", "星期六", "礼拜六", "saturday", "土曜", "토요일"],
  ["周日", "周天", "星期日", "星期天", "礼拜天", "sunday", "日曜", "일요일"],
] as const;

const NUMBER = `\\d{1,3}|[一二两三四五六七八九十]{1,3}|an?|half an|${WORDS.join("|")}`;
/** "一時間半" lasts, and is no time of day. */
const HOUR = "(?:[点點]|[時시](?![間간]))";
const WEEK_DAY = WEEK.flat().join("|");

/** What a piece says. Of two days or two hours, nobody can tell which one is meant. */
type Kind = "day" | "week" | "part" | "clock";

const DAYS_LATER = `in (?:${NUMBER}) days?\\b|(?:${NUMBER})\\s?天(?:之后|以后|后)|\\d{1,3}\\s?日後(?:の|に)?|\\d{1,3}\\s?일 ?(?:후|뒤)(?:에)?`;

const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
const MONTH =
  "(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)";
const FEW = "\\d{1,2}|[一二三四五六七八九十]{1,3}";
const ORDINAL = "\\d{1,2}(?:st|nd|rd|th)";
/** "5号九点" names a day, and "3号楼" none. */
const CLOCK_FOLLOWS = `(?=\\s?(?:早上|凌晨|上午|中午|下午|晚上|傍晚|朝|午前|午後|夜|오전|오후|아침|저녁|밤|(?:${FEW})\\s?${HOUR}|\\d{1,2}[:：]))`;
const CALENDAR_DAYS = [
  `(?:on )?(?:the )?(?:${MONTH}\\.? (?:${ORDINAL}|\\d{1,2})|(?:${ORDINAL}|\\d{1,2})(?: of)? ${MONTH}\\b\\.?)(?:,? \\d{4})?(?![\\w:：]|\\s?[ap]\\.?m\\b)`,
  `on the ${ORDINAL}\\b`,
  `(?:\\d{4}\\s?[年년]\\s?)?(?:${FEW})\\s?[月월]\\s?(?:${FEW})\\s?[日号號일](?:の|に|에)?`,
  `(?:${FEW})\\s?[日号號일](?:の|に|에)?${CLOCK_FOLLOWS}`,
].join("|");

const PIECES: readonly (readonly [source: string, ...says: Kind[]])[] = [
  [
    `(?:每天|每日|每晚|每早|every (?:day|morning|evening|night)\\b|daily\\b|毎日|毎朝|毎晩|매일)(?:的)?`,
    "day",
    "week",
  ],
  [
    `(?:每|下{1,2}个?|这|本|毎週|来週の?|再来週の?|今週の?|매주|다다음 ?주|다음 ?주|이번 ?주|every |each |next |this )\\s?(?:${WEEK_DAY})(?:(?<=曜)日)?(?:に|에)?|(?:on )?(?:${WEEK_DAY})(?:s\\b| next week\\b)`,
    "day",
    "week",
  ],
  [`(?:on )?(?:${WEEK_DAY})(?![a-z])(?:(?<=曜)日)?(?:に|에)?`, "day"],
  [`next week\\b(?: on\\b)?`, "week"],
  [CALENDAR_DAYS, "day", "week"],
  [DAYS_LATER, "day", "week"],
  [
    `今天|今晚|今早|明天|明早|明晚|后天|(?:the )?day after tomorrow\\b|(?:today|tonight|tomorrow)\\b|(?:今日|今夜|明日|明後日)の?|오늘|내일|모레`,
    "day",
    "week",
  ],
  [
    `早上|凌晨|上午|中午|下午|晚上|傍晚|(?:in the |this )?(?:morning|afternoon|evening)\\b|(?:朝|午前|午後|夜)の?|오전|오후|아침|저녁|밤`,
    "part",
  ],
  [
    `(?:半|${NUMBER})\\s?个?\\s?(?:分钟|小时|钟头)(?:之后|以后|后)|in (?:${NUMBER}) (?:minutes?|mins?|hours?|hrs?)\\b|\\d{1,3}\\s?(?:分|時間)後(?:に)?|\\d{1,3}\\s?(?:분|시간) ?(?:후|뒤)(?:에)?`,
    "day",
    "week",
    "part",
    "clock",
  ],
  [
    // "Chapter 5 at nine" names one time.
    `(?:at )?(?:\\d{1,2}[:：]\\d\\d|(?:noon|midnight)\\b|(?:\\d{1,2}|${WORDS.join("|")})(?: (?:thirty|fifteen)\\b| o['’]?clock\\b)?(?=\\s|$|[.!?,](?!\\d)|\\s?[ap]\\.?m)(?! at\\b))(?:\\s?[ap]\\.?m\\b\\.?)?(?:に|에)?|午夜|真夜中に?|자정에?`,
    "clock",
  ],
  [
    `(?:${NUMBER})\\s?${HOUR}(?:\\s?(?:半|반|一刻|三刻|零?(?:\\d{1,2}|[一二三四五六七八九十]{1,3})\\s?[分분]|\\d\\d|[二三四五]?十[一二三四五六七八九]?))?(?:钟|整)?(?:に|에)?`,
    "clock",
  ],
];

const PAUSE = String.raw`[\s,，、]*`;
/** "Simone" and "9.15" hold no hour of their own. */
const START = String.raw`(?<![a-z\d](?=[a-z\d])|\d[.:/-])`;
const PIECE = `${START}(?:${PIECES.map(([source]) => source).join("|")})`;

const DIGITS = "[一二三四五六七八九十\\d]";
const ANOTHER = `(?:${DIGITS}{1,3}\\s?(?:${HOUR}|[:：号號日月일월])|${WEEK_DAY}|今天|明天|明日|내일|早上|上午|中午|下午|晚上|午前|午後|오전|오후)`;
/** "九点和三点", and "周一三五": what goes on like this is more than one time. */
const GOES_ON = `(?:[和跟与或到至~～-]|以及|と|や|から|または|와|과|하고|부터)\\s*${ANOTHER}|${DIGITS}(?:${DIGITS}|、|${ANOTHER})|${ANOTHER}`;

/** What a phrase's place for a time takes: all of it, or nothing. */
export const WHEN_SOURCE = `(?=(?<when>(?:${PIECE}${PAUSE})+))\\k<when>(?!${GOES_ON})`;

const AROUND = String.raw`[^\n。;；!！?？]{0,60}?`;
const REFUSAL = String.raw`[^\n]*(?:[不别没]|\b(?:not|never|did)\b|n['’]t\b)`;
/** A time beside words that say more about it, in which no time will be found. */
export const UNCLEAR_WHEN_SOURCE = `(?<when>(?!${REFUSAL})${AROUND}${PIECE}${AROUND})`;

const DATE = `\\d(?:st|nd|rd|th)|\\d[/.-]\\d+|(?:${MONTH}|${WEEK_DAY}s?|mon|tues?|wed|thu(?:rs?)?|fri|weekdays?|weekends?)\\.?(?:,? \\d{1,4})?`;
const SPAN = `(?:(?:in|every|each|next|of the) (?:\\S+ )?|(?:once|twice|times) an? )(?:minute|hour|day|week|month|year)s?(?: from now)?`;

/** "Call Ann on January" before "5 at nine", and "call Ann every monday and" before "wednesday". */
export const BROKEN_OFF_SOURCE = `(?:^|\\s)(?:${DATE}|${SPAN}|on \\d{1,2}|from now|every|each|every other|the(?: first| second| third| fourth| last| next)?|and|or|to|till|until|from|past|before|after|between|except|around|about|by|at)`;

const DAYS = PIECES.flatMap(([source, kind]) => (kind === "day" ? [source] : [])).join("|");
const DAY_AT_EDGE = new RegExp(`^(?:${DAYS})(?![的の])|(?:^|\\s)(?:${DATE}|${SPAN}|${DAYS})[.!]*$`, "i");

/** "Call Ann tomorrow", where it may as well be the reminder's day. */
export const namesDay = (title: string): boolean => DAY_AT_EDGE.test(title);

const SHORT_WITH_TIME = new RegExp(`^${UNCLEAR_WHEN_SOURCE}[.。!！]*$`, "i");

/** Whether a few words hold a time, or a part of one. */
export const namesTime = (text: string): boolean => SHORT_WITH_TIME.test(text.trim());

function numberOf(text: string): number {
  if (/^\d+$/.test(text)) return Number(text);
  if (/^an?$/.test(text)) return 1;
  const word = WORDS.indexOf(text);
  if (word >= 0) return word + 1;
  const [tens = "", ones = "", ...more] = text.includes("十") ? text.split("十") : ["", text];
  // "周一三五九点" is no hour, but three days and one.
  if (Math.max(tens.length, ones.length) > 1 || more.length > 0) return NaN;
  const digit = (sign: string) => (sign === "两" ? 2 : Math.max(0, HAN.indexOf(sign || "〇")));
  return (text.includes("十") ? (tens ? digit(tens) : 1) * 10 : 0) + digit(ones);
}

const two = (value: number) => String(value).padStart(2, "0");

const LATER = [
  new RegExp(`(半|${NUMBER})\\s?个?\\s?(分钟?|小时|钟头|時間|분|시간)\\s?(?:之后|以后|后|後|후|뒤)`),
  new RegExp(`\\bin (half an|${NUMBER}) (min|hour|hr)`),
] as const;

function readMinutes(text: string): number | undefined {
  const [, amount, unit = ""] = LATER[0].exec(text) ?? LATER[1].exec(text) ?? [];
  if (amount === undefined) return undefined;
  const minutes = /^(?:分|분|min)/.test(unit) ? 1 : 60;
  return amount === "半" || amount === "half an" ? minutes / 2 : numberOf(amount) * minutes;
}

interface Clock {
  readonly time: string;
  /** It belongs to the night of the day that is named, and so to the day after. */
  readonly isAfterMidnight: boolean;
}

function readClock(text: string): Clock | undefined {
  const [, hours, minutes] =
    /(\d{1,2})[:：](\d\d)/.exec(text) ??
    new RegExp(
      `(${NUMBER})\\s?${HOUR}\\s?(半|반|一刻|三刻|零?(?:\\d{1,2}|[一二三四五六七八九十]{1,3}))?`,
    ).exec(text) ??
    new RegExp(`\\b(\\d{1,2}|${WORDS.join("|")})(?: (thirty|fifteen))?(?:\\b|(?=[ap]\\.?m))`).exec(text) ??
    [];
  if (hours === undefined) {
    if (/midnight|午夜|真夜中|자정/.test(text)) return { time: "00:00", isAfterMidnight: true };
    return /\bnoon|中午/.test(text) ? { time: "12:00", isAfterMidnight: false } : undefined;
  }
  const named: Readonly<Record<string, number>> = {
    半: 30,
    반: 30,
    thirty: 30,
    一刻: 15,
    fifteen: 15,
    三刻: 45,
  };
  const minute = minutes === undefined ? 0 : (named[minutes] ?? numberOf(minutes.replace("零", "")));
  const told = numberOf(hours);
  const isNight = /晚|夜|night|evening|저녁|밤/.test(text);
  const isAfterMidnight = isNight && told % 12 < 4 && told <= 12;
  // "12 am" is the beginning of its day.
  const isFirstHour = told === 12 && /凌晨|午前|오전|\ba\.?m|\d\s?a\.?m/.test(text);
  const hour = isFirstHour || (isAfterMidnight && told === 12) ? 0 : told;
  const isMorning = /早|凌晨|上午|morning|朝|午前|오전|아침|\d\s?a\.?m|\ba\.?m/.test(text);
  const isLate = /下午|晚|傍晚|afternoon|evening|tonight|night|午後|夜|오후|저녁|밤|p\.?m\b/.test(text);
  // Nobody who says "at three" wants to be woken.
  const isAfternoon = !isAfterMidnight && (isLate || (!isMorning && hour < 7 && !/\d[:：]\d/.test(text)));
  const full = isAfternoon && hour > 0 && hour < 12 ? hour + 12 : hour;
  return full < 24 && minute < 60 ? { time: `${two(full)}:${two(minute)}`, isAfterMidnight } : undefined;
}

/** A week begins on Monday, so "下周一" is never today. */
function readWeeks(text: string): number | undefined {
  if (/下下|再来週|다다음/.test(text)) return 2;
  return /下个?(?:周|星期|礼拜)|next|来週|다음/.test(text) ? 1 : undefined;
}

function readDate(text: string): string | undefined {
  const [said] = new RegExp(CALENDAR_DAYS).exec(text) ?? [];
  if (said === undefined) return undefined;
  const name = new RegExp(`\\b${MONTH}`).exec(said)?.[0].slice(0, 3);
  const [year] = /\d{4}/.exec(said) ?? [];
  const numbers = said.replace(/\d{4}/, "").match(new RegExp(FEW, "g"))?.map(numberOf) ?? [];
  const date = [...(name === undefined ? [] : [MONTHS.indexOf(name) + 1]), ...numbers].map(two).join("-");
  // Only some years have a 29th of February.
  const isReal = isCalendarDate(`${year ?? 2028}-${date.length > 2 ? "" : "01-"}${date}`);
  return isReal ? [year, date].filter(Boolean).join("-") : "";
}

function readDays(text: string): number | undefined {
  const [later] = new RegExp(DAYS_LATER).exec(text) ?? [];
  const [amount] = new RegExp(NUMBER).exec(later?.replace("in ", "") ?? "") ?? [];
  if (amount !== undefined) return numberOf(amount);
  if (/后天|after tomorrow|明後日|모레/.test(text)) return 2;
  return /明|tomorrow|내일/.test(text) ? 1 : undefined;
}

const EXPRESSIONS = PIECES.map(([source, ...says]) => ({
  expression: new RegExp(`${START}(?:${source})${PAUSE}`, "y"),
  says,
}));

/** Whether nothing but one time is said. */
function isOneTime(text: string): boolean {
  const said = new Set<Kind>();
  let end = 0;
  while (end < text.length) {
    const found = EXPRESSIONS.find(({ expression }) => {
      expression.lastIndex = end;
      return expression.test(text);
    });
    if (!found || found.says.some((kind) => said.has(kind))) return false;
    for (const kind of found.says) said.add(kind);
    end = found.expression.lastIndex;
  }
  return true;
}

const TODAY = /\btoday\b|\btonight\b|今天|今早|今晚|今日|今夜|오늘/;
/** Until then, "tonight" may mean the next day. */
const NIGHT_ENDS = "04:00";

/** Nothing, unless all of the words are understood as one time. */
export function readWhen(words: string): When {
  const text = words.toLowerCase().trim();
  if (!isOneTime(text)) return {};
  const inMinutes = readMinutes(text);
  if (inMinutes !== undefined) return inMinutes > 0 ? { inMinutes } : {};
  // The day's number isn't the hour's: "周三九点" is no 39 o'clock.
  const days = new RegExp(`${CALENDAR_DAYS}|${DAYS_LATER}|${WEEK_DAY}`, "g");
  const clock = readClock(text.replace(days, " "));
  const later = clock?.isAfterMidnight ? 1 : 0;
  const date = readDate(text);
  // Midnight on a date is its beginning to some, and its end to others.
  if (date !== undefined) return date === "" || later > 0 ? {} : { ...(clock && { time: clock.time }), date };
  const named = WEEK.findIndex((names) => names.some((name) => text.includes(name)));
  const weekDay = ((named + later) % 7) + 1;
  const isEvery = /每|every|each|daily|\wdays\b|毎|매/.test(text);
  const inWeeks = isEvery ? undefined : readWeeks(text);
  const isToday = TODAY.test(text) && clock && !clock.isAfterMidnight && clock.time >= NIGHT_ENDS;
  const inDays = readDays(text) ?? (isToday ? 0 : undefined);
  return {
    ...(clock && { time: clock.time }),
    ...(named >= 0 && { weekDay }),
    // The night of a Sunday ends in the week after.
    ...(inWeeks !== undefined && { inWeeks: inWeeks + (named + later === 7 ? 1 : 0) }),
    ...(isEvery && { recurrence: named >= 0 ? ("WEEKLY" as const) : ("DAILY" as const) }),
    ...(inDays !== undefined && !isEvery && { inDays: inDays + later }),
  };
}
