import type { TodayNewsItem } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import {
  newsResultSchema,
  type TodayNewsResult,
  type TodayNewsSearchContext,
} from "@corvane/client-sdk/todayHome/brief/news.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { requestPublic, type PublicRequest, type PublicResponse } from "@corvane/web/publicRequest.ts";
import { readArticleText } from "./articleText.ts";

type Read = (request: PublicRequest, signal: AbortSignal) => Promise<PublicResponse>;

/** A summary of this length says enough without its page. */
const ENOUGH = 400;
const MAX_SUMMARY = 3000;
const MAX_PAGES = 8;
const MAX_PAGE_BYTES = 1024 * 1024;
const PAGE_LIMIT_MS = 10_000;

/** Names that are reserved for examples, and have no pages. */
const isExample = ({ hostname }: URL) => /(?:^|\.)(?:example|invalid|test)$/.test(hostname);

async function readFurther(
  item: TodayNewsItem,
  locale: string,
  signal: AbortSignal,
  read: Read,
): Promise<TodayNewsItem> {
  const url = new URL(item.url);
  if (item.summary.length >= ENOUGH || isExample(url)) return item;
  const request = {
    url,
    headers: { Accept: "text/html", "Accept-Language": locale },
    maxBytes: MAX_PAGE_BYTES,
    timeoutMs: PAGE_LIMIT_MS,
  };
  const response = await read(request, signal).catch(() => undefined);
  signal.throwIfAborted();
  const isPage = response?.status === 200 && /\bhtml\b/.test(response.headers["content-type"] ?? "");
  const text = isPage ? readArticleText(response.body, response.headers["content-type"]) : "";
  return text.length > item.summary.length ? { ...item, summary: text.slice(0, MAX_SUMMARY) } : item;
}

/**
 * The brief's news from the answer of a search. Where a summary is short, the page behind it is read; a page that
 * can't be read costs nothing. Fails only when the signal ends it.
 */
export async function researchTodayNewsWebSearch(
  answer: unknown,
  { locale }: Pick<TodayNewsSearchContext, "locale">,
  signal: AbortSignal,
  read: Read = requestPublic,
): Promise<TodayNewsResult> {
  const result = tryParse(newsResultSchema, answer);
  if (!result) return { items: [], unavailable: true };
  const further = await Promise.all(
    result.items.slice(0, MAX_PAGES).map((item) => readFurther(item, locale, signal, read)),
  );
  return { ...result, items: [...further, ...result.items.slice(MAX_PAGES)] };
}
