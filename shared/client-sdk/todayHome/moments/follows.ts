/*
 * Reads whether a member follows the companion or a source, and the requests that change it.
 * Requests are strict and refuse unknown keys, while answers let them pass and leave them out. An
 * answer is read in two steps: first the state with its version, then the publisher or source by
 * its own reader. Lists and pages of followed sources reuse the reader of a single one.
 */
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import { count, list, mapped } from "../../validation/schemas.ts";
import { INVALID_REQUEST, INVALID_RESPONSE, momentText, type MomentsPage } from "./fields.ts";
import { parseMomentsPage } from "./feed.ts";
import {
  parseTodayMomentsPublisher,
  parseTodayMomentsSource,
  TODAY_MOMENT_SOURCE_TYPES,
  type TodayMomentsPublisher,
  type TodayMomentsSource,
} from "./posts.ts";

/** A follow that was never changed has version 0. */
const followState = z.lazy(() => z.object({ following: z.boolean(), version: count }));

type FollowState = z.infer<typeof followState>;

/** While the member follows the companion, each new moment is announced on their desktop. */
export interface TodayMomentPublisherFollow extends FollowState {
  readonly publisher: TodayMomentsPublisher;
}

export const publisherFollowSchema = z.lazy(() => z.strictObject({ following: z.boolean() }));

export type TodayMomentPublisherFollowMutation = z.infer<typeof publisherFollowSchema>;

export const parseTodayMomentPublisherFollowMutation = (value: unknown): TodayMomentPublisherFollowMutation =>
  parse(publisherFollowSchema, value, INVALID_REQUEST);

/**
 * The order matters: the state is parsed first and throws unless the value is an object, so the
 * cast below it can't read a property of null or undefined.
 */
export const parseTodayMomentPublisherFollow = (value: unknown): TodayMomentPublisherFollow => ({
  ...parse(followState, value, INVALID_RESPONSE),
  publisher: parseTodayMomentsPublisher((value as { readonly publisher?: unknown }).publisher),
});

/** Every change of a followed source gets a moment of its own, also beyond the daily limit. */
export interface TodayMomentSourceFollow extends FollowState {
  readonly source: TodayMomentsSource;
}

/**
 * A source is named by type and id together. The id is kept as given, without trimming, and a
 * blank one is refused.
 */
export const sourceFollowSchema = z.lazy(() =>
  z.strictObject({
    type: z.enum(TODAY_MOMENT_SOURCE_TYPES),
    sourceId: momentText(300),
    following: z.boolean(),
  }),
);

export type TodayMomentSourceFollowMutation = z.infer<typeof sourceFollowSchema>;

export const parseTodayMomentSourceFollowMutation = (value: unknown): TodayMomentSourceFollowMutation =>
  parse(sourceFollowSchema, value, INVALID_REQUEST);

export const parseTodayMomentSourceFollow = (value: unknown): TodayMomentSourceFollow => ({
  ...parse(followState, value, INVALID_RESPONSE),
  source: parseTodayMomentsSource((value as { readonly source?: unknown }).source),
});

/**
 * Takes at most 100 items. Each goes through the full reader, so one bad item fails the whole
 * list.
 */
const followList = z.lazy(() =>
  mapped(z.object({ items: list(z.unknown(), 100) }), ({ items }) => items.map(parseTodayMomentSourceFollow)),
);

/** Those of one post. */
export interface TodayMomentSourceFollows {
  readonly items: readonly TodayMomentSourceFollow[];
}

export const parseTodayMomentSourceFollows = (value: unknown): TodayMomentSourceFollows => ({
  items: parse(followList, value, INVALID_RESPONSE),
});

export const parseTodayMomentFollowedSources = (value: unknown): MomentsPage<TodayMomentSourceFollow> =>
  parseMomentsPage(value, parseTodayMomentSourceFollow);
