/*
 * Turns what is known of a member into a news search, and the search's answer into the items a
 * brief shows. On the way out, rankTodayNewsTopics scores the topic table against the profile and
 * the edition's preferences, and buildTodayNewsSearchContext packs the result with the member's
 * own words. On the way back, selectTodayNewsForProfile drops stale items and avoided topics
 * before diversifyTodayNews removes repeats and mixes the groups, so its limit counts only items
 * that fit. The functions keep no state between calls.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import type { TodayBriefEditionKind } from "../briefBatches.ts";
import type { TodayBriefMaterials, TodayNewsItem } from "./materials.ts";
import type { TodayNewsSearchContext } from "./news.ts";
import { TODAY_NEWS_TOPICS } from "./newsTopics.ts";
import { todayBriefPreferencesForEdition } from "./preferences.ts";

/** Which news fit the member, and which of them are news. */

type Interests = Pick<TodayBriefMaterials, "profile" | "briefPreferences">;

/** The general topics that the member cares about, best first. */
export function rankTodayNewsTopics(
  { profile, briefPreferences }: Interests,
  kind: TodayBriefEditionKind = "welcome",
): string[] {
  const { focusTopics, avoidTopics } = todayBriefPreferencesForEdition(briefPreferences, kind);
  const profileText = (profile?.entries ?? []).map(({ text }) => text).join("\n");
  const ranked = TODAY_NEWS_TOPICS.map(({ name, pattern }) => {
    const hits = (text: string, most: number) => Math.min(text.match(pattern)?.length ?? 0, most);
    const focus = hits(focusTopics.join("\n"), 8);
    const avoid = hits(avoidTopics.join("\n"), 8);
    // The caps keep a long profile from drowning out the wishes. Four profile hits and one focus
    // hit give 3 * 4 + 5 = 17; one focus and one avoid hit alone give 5 - 8 = -3, which the filter
    // below drops.
    const score = 3 * hits(profileText, 12) + 5 * focus - 8 * avoid;
    // An avoided topic that no focus topic names is out, however often the profile mentions it.
    return { name, score: avoid > 0 && focus === 0 ? -Infinity : score };
  });
  // The sort is stable, so equal scores keep the order of TODAY_NEWS_TOPICS.
  return ranked
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ name }) => name);
}

/** For a member of whom nothing is known yet. */
const GENERAL_TOPICS = ["business", "science", "policy"];
const MAX_TOPICS = 6;

export function buildTodayNewsSearchContext(
  materials: Interests,
  locale: Locale,
  kind: TodayBriefEditionKind,
  timeZone = new Intl.DateTimeFormat().resolvedOptions().timeZone,
): TodayNewsSearchContext {
  const topics = rankTodayNewsTopics(materials, kind);
  const { focusTopics, avoidTopics } = todayBriefPreferencesForEdition(materials.briefPreferences, kind);
  // The general topics step in only when nothing ranks and the member follows nothing. With focus
  // topics but no ranked ones, topics stays empty and the member's own words carry the search.
  return {
    locale,
    timeZone,
    kind,
    materialKind: "news",
    topics: (topics.length > 0 || focusTopics.length > 0 ? topics : GENERAL_TOPICS).slice(0, MAX_TOPICS),
    focusTopics,
    avoidTopics,
  };
}

const HOUR_MS = 60 * 60_000;
const CLOCKS_DIFFER_MS = 5 * 60_000;
const WEATHER = /天气|气象|天気|날씨|weather|forecast/i;

/**
 * The en-CA short form is year-month-day, so it compares directly with a date-only publishedAt.
 */
const localDate = (time: number, timeZone: string) =>
  new Intl.DateTimeFormat("en-CA", { timeZone, dateStyle: "short" }).format(time);

const isDayBound = ({ publishedAt }: TodayNewsItem) => /^\d{4}-\d\d-\d\d$/.test(publishedAt);

const isOfTheseDays = ({ publishedAt }: TodayNewsItem, now: number, timeZone: string) =>
  [now, now - 24 * HOUR_MS].some((time) => localDate(time, timeZone) === publishedAt);

const isAcceptable = ({ title, url }: TodayNewsItem) =>
  title.trim() !== "" && /^https?:$/.test(URL.parse(url)?.protocol ?? "");

export function isFreshTodayNewsItem(item: TodayNewsItem, now: number, timeZone = "Asia/Shanghai"): boolean {
  const isTopic = item.materialKind === "topic";
  // What belongs to a day has no time that an age could be counted from.
  if (!isTopic && isDayBound(item)) return isOfTheseDays(item, now, timeZone);
  const isWeather = WEATHER.test(`${item.focusEvidence ?? ""} ${item.title}`);
  const hours = isTopic ? 365 * 24 : isWeather ? 24 : 72;
  // An unreadable time gives NaN, which fails both comparisons below, so the item is refused. A
  // time up to five minutes ahead still passes.
  const age = now - Date.parse(item.publishedAt);
  return age >= -CLOCKS_DIFFER_MS && age <= hours * HOUR_MS && isAcceptable(item);
}

const SITE_SUFFIX = /\s*[_|｜]\s*[^_|｜]{2,60}$/;

/**
 * "Rates rise! | News site" and "Rates Rise" both become "ratesrise", so they count as one story
 * if their dates match too.
 */
const titleKey = ({ title, publishedAt }: TodayNewsItem) =>
  `${title
    .replace(SITE_SUFFIX, "")
    .replace(/[\p{P}\p{Z}\s]/gu, "")
    .toLowerCase()}:${publishedAt.slice(0, 10)}`;

/** Each story once, and the topics in turns. */
export function diversifyTodayNews(items: readonly TodayNewsItem[], limit = 8): TodayNewsItem[] {
  // Of items that share an address the last one wins, but it keeps the place of the first.
  const byUrl = new Map(items.map((item) => [item.url, item]));
  const titles = new Set<string>();
  const groups = new Map<string, TodayNewsItem[]>();
  for (const item of byUrl.values()) {
    const key = titleKey(item);
    if (titles.has(key)) continue;
    titles.add(key);
    const focus = item.focusEvidence ?? item.topics[0] ?? "";
    groups.set(focus, [...(groups.get(focus) ?? []), item]);
  }
  // Groups of a1, a2, a3 and b1 come out as a1, b1, a2, a3. The 0 keeps the length valid when
  // there are no items.
  const longest = Math.max(0, ...[...groups.values()].map(({ length }) => length));
  const rounds = Array.from({ length: longest }, (_, round) =>
    [...groups.values()].flatMap((group) => group[round] ?? []),
  );
  return rounds.flat().slice(0, limit);
}

/** What of a search's result goes into the brief. */
export function selectTodayNewsForProfile(
  items: readonly TodayNewsItem[],
  { briefPreferences }: Interests,
  kind: TodayBriefEditionKind,
  now = Date.now(),
  timeZone?: string,
): TodayNewsItem[] {
  const { avoidTopics } = todayBriefPreferencesForEdition(briefPreferences, kind);
  const avoided = avoidTopics.map((topic) => topic.toLowerCase());
  return diversifyTodayNews(
    items.filter((item) => {
      const text = `${item.title}\n${item.summary}`.toLowerCase();
      return isFreshTodayNewsItem(item, now, timeZone) && !avoided.some((topic) => text.includes(topic));
    }),
  );
}
