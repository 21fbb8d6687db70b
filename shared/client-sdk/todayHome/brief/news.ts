import { supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { isTimeZone } from "../../identity/timeZones.ts";
import { parse, type Schema } from "../../validation/parse.ts";
import { boundedString, filled, line, list, matching, timestamp } from "../../validation/schemas.ts";
import { BRIEF_EDITIONS, type TodayBriefEditionKind } from "../briefBatches.ts";
import { briefExecutionRefSchema, type TodayBriefExecutionRef } from "./executionRef.ts";
import type { TodayNewsItem } from "./materials.ts";

/** What the news are searched for. */
export interface TodayNewsSearchContext {
  readonly locale: Locale;
  readonly timeZone: string;
  readonly kind: TodayBriefEditionKind;
  readonly materialKind: "news" | "topic";
  /** Names of the general topics that fit the member, best first. */
  readonly topics: readonly string[];
  /** What the member follows, in their own words. */
  readonly focusTopics: readonly string[];
  readonly avoidTopics: readonly string[];
  readonly execution?: TodayBriefExecutionRef | undefined;
}

export interface TodayNewsResult {
  readonly items: readonly TodayNewsItem[];
  /** The news could not be asked; not the same as none. */
  readonly unavailable: boolean;
}

const newsItem = z.lazy(() =>
  z.object({
    id: boundedString(200, 1),
    url: matching(isWebAddress),
    title: filled(300),
    summary: boundedString(6000),
    publisher: boundedString(200),
    publishedAt: timestamp,
    topics: list(boundedString(100), 20),
    focusEvidence: z.optional(boundedString(200)),
    materialKind: z.optional(boundedString(40)),
  }),
);

const isWebAddress = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 4000 && /^https?:$/.test(URL.parse(value)?.protocol ?? "");

/** An answer of the control plane, whose items come from the web. */
export const newsResultSchema = z.lazy(() =>
  z.object({
    items: list(newsItem, 100),
    unavailable: z.boolean(),
  }),
) as unknown as Schema<TodayNewsResult>;

const words = () => list(line(100), 50);

export const newsSearchContext = z.lazy(() =>
  z.strictObject({
    locale: z.enum(supportedLocales),
    timeZone: z.string().check(z.refine(isTimeZone)),
    kind: z.enum(BRIEF_EDITIONS),
    materialKind: z.enum(["news", "topic"]),
    topics: words(),
    focusTopics: words(),
    avoidTopics: words(),
    execution: z.optional(briefExecutionRefSchema),
  }),
);

export const normalizeTodayNewsSearchContext = (value: unknown): TodayNewsSearchContext =>
  parse(newsSearchContext, value, "TODAY_NEWS_SEARCH_CONTEXT_INVALID");
