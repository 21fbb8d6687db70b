/*
 * Searches an RSS feed for each topic a member follows and turns the entries into news items.
 * searchNews builds the queries, runs them side by side and hands each answer to readFeed, which
 * drops entries without a usable link, title or date. A search that fails costs only its own
 * items. What the member avoids is filtered out at the end, across all searches.
 */
import { createHash } from "node:crypto";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import type { TodayNewsItem } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import type { TodayNewsResult, TodayNewsSearchContext } from "@corvane/client-sdk/todayHome/brief/news.ts";
import { newsTopicQuery } from "@corvane/client-sdk/todayHome/brief/newsTopics.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import { requestPublic } from "@corvane/web/publicRequest.ts";

/** Where news are searched: the address of an RSS feed, with "{query}" in place of the words. */
export const NEWS_FEED_VARIABLE = "CORVANE_NEWS_FEED_URL";

const MAX_SEARCHES = 6;
const MAX_ITEMS_PER_SEARCH = 8;
const MAX_FEED_BYTES = 2 * 1024 * 1024;
const SEARCH_LIMIT_MS = 15_000;

/**
 * Tags become spaces and not nothing, so words on both sides of a tag don't run together; the
 * second step then folds the extra spaces.
 */
const plainText = (html: string) =>
  html
    .replace(/<[^>]*>/g, " ")
    .replace(/\s+/g, " ")
    .trim();

async function readFeed(xml: string, query: Query, kind: TodayNewsSearchContext["materialKind"]) {
  const { DOMParser } = await import("linkedom");
  const document = new DOMParser().parseFromString(xml, "text/xml");
  return [...document.querySelectorAll("item")]
    .slice(0, MAX_ITEMS_PER_SEARCH)
    .flatMap((item): TodayNewsItem[] => {
      // Looks at direct children only, so a title nested deeper in the entry isn't taken for its
      // own. Names are compared in lower case, which is why pubDate is asked for as "pubdate".
      const field = (name: string) =>
        [...item.children].find(({ tagName }) => tagName.toLowerCase() === name)?.textContent?.trim() ?? "";
      const url = URL.parse(field("link"));
      const title = plainText(field("title")).slice(0, 300);
      const publishedAt = field("pubdate");
      // URL.parse gives null for an empty or malformed link. The date is checked here because
      // toISOString throws on an invalid one, and a single throw would reject the whole search.
      if (!url || !/^https?:$/.test(url.protocol) || !title || !isDateString(publishedAt)) return [];
      return [
        {
          id: createHash("sha256").update(url.href).digest("hex").slice(0, 20),
          url: url.href,
          title,
          summary: plainText(field("description")).slice(0, 3000),
          publisher: plainText(field("source") || field("news:source") || url.host).slice(0, 100),
          publishedAt: new Date(publishedAt).toISOString(),
          topics: query.topic === undefined ? [] : [query.topic],
          ...(query.focus !== undefined && { focusEvidence: query.focus }),
          materialKind: kind,
        },
      ];
    });
}

interface Query {
  readonly words: string;
  readonly topic?: string;
  readonly focus?: string;
}

export async function searchNews(
  context: TodayNewsSearchContext,
  signal: AbortSignal,
  feed = process.env[NEWS_FEED_VARIABLE],
  read: typeof requestPublic = requestPublic,
): Promise<TodayNewsResult> {
  // Without a feed nothing was tried, so this isn't reported as an outage.
  if (!feed) return { items: [], unavailable: false };
  // Focus topics come first and so survive the cut: with four of them and five general topics, two
  // of the general ones are searched.
  const queries: Query[] = [
    ...context.focusTopics.map((focus) => ({ words: focus, focus })),
    ...context.topics.map((topic) => ({ words: newsTopicQuery(topic, context.locale), topic })),
  ].slice(0, MAX_SEARCHES);
  const searches = await Promise.allSettled(
    queries.map(async (query) => {
      // Each search has its own 15 seconds, and the caller's signal ends them all. A malformed
      // feed address throws in here too, so it counts as a failed search.
      const response = await read(
        {
          url: new URL(feed.replaceAll("{query}", encodeURIComponent(query.words))),
          headers: { Accept: "application/rss+xml, application/xml", "Accept-Language": context.locale },
          maxBytes: MAX_FEED_BYTES,
        },
        AbortSignal.any([signal, AbortSignal.timeout(SEARCH_LIMIT_MS)]),
      );
      if (response.status !== 200) throw new Error("TODAY_NEWS_FEED_FAILED");
      const xml = decodePage(response.body, response.headers["content-type"]) ?? response.body.toString();
      return readFeed(xml, query, context.materialKind);
    }),
  );
  const items = searches.flatMap((search) => (search.status === "fulfilled" ? search.value : []));
  const isAvoided = ({ title, summary }: TodayNewsItem) =>
    context.avoidTopics.some((topic) => `${title}\n${summary}`.toLowerCase().includes(topic.toLowerCase()));
  // The length check matters because every is true for an empty list: a member without topics has
  // no news, but no outage either.
  return {
    items: items.filter((item) => !isAvoided(item)),
    unavailable: queries.length > 0 && searches.every(({ status }) => status === "rejected"),
  };
}
