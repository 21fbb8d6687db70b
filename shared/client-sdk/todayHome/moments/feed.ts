import * as z from "zod/mini";
import { parse, type Schema } from "../../validation/parse.ts";
import { compact, count, integer, list, trims, uniqueBy } from "../../validation/schemas.ts";
import { isPlainText, isRecord } from "../../validation/values.ts";
import {
  INVALID_REQUEST,
  INVALID_RESPONSE,
  momentId,
  momentText,
  pageFields,
  supportedLocale,
  type MomentsPage,
} from "./fields.ts";
import {
  parseBodyLanguageFields,
  parseTodayMomentsComment,
  parseTodayMomentsPost,
  TODAY_MOMENT_KINDS,
  TODAY_MOMENTS_COMMENT_MAX_LENGTH,
  type TodayMomentsBody,
  type TodayMomentsComment,
  type TodayMomentsPost,
  type TodayMomentsSource,
} from "./posts.ts";

/** What a member reads and does on the page of moments. */

export const TODAY_MOMENT_VIEWS = ["all", "following", "saved"] as const;
export type TodayMomentView = (typeof TODAY_MOMENT_VIEWS)[number];

export const momentsQuerySchema = z.lazy(() =>
  z.strictObject({
    locale: supportedLocale,
    ...pageFields(),
    view: z._default(z.enum(TODAY_MOMENT_VIEWS), "all"),
  }),
);

export type TodayMomentsQuery = z.infer<typeof momentsQuerySchema>;
/** Only the language must be given. */
export type TodayMomentsQueryInput = Pick<TodayMomentsQuery, "locale"> & Partial<TodayMomentsQuery>;

export const parseTodayMomentsQuery = (value: unknown): TodayMomentsQuery =>
  parse(momentsQuerySchema, value, INVALID_REQUEST);

const pageNumbers = z.lazy(() =>
  z.object({ items: z.array(z.unknown()), total: count, page: count, pageSize: count }),
);

/** A page of records that each have a reader of their own. */
export function parseMomentsPage<Item>(value: unknown, read: (item: unknown) => Item): MomentsPage<Item> {
  const { items, ...rest } = parse(pageNumbers, value, INVALID_RESPONSE);
  return { ...rest, items: items.map(read) };
}

export interface TodayMomentsPage extends MomentsPage<TodayMomentsPost> {
  /** Of all the member's moments. */
  readonly unreadCount: number;
}

export function parseTodayMomentsPage(value: unknown): TodayMomentsPage {
  const unreadCount = isRecord(value) ? value["unreadCount"] : undefined;
  return {
    ...parseMomentsPage(value, parseTodayMomentsPost),
    unreadCount: parse(count, unreadCount, INVALID_RESPONSE),
  };
}

const localeMutation = z.lazy(() => z.strictObject({ locale: supportedLocale }));

export const parseTodayMomentsLocaleMutation = (value: unknown) =>
  parse(localeMutation, value, INVALID_REQUEST);

const isNotEmpty = (value: object) => Object.keys(value).length > 0;

export const reactionSchema = z.lazy(() =>
  compact(
    z
      .strictObject({ liked: z.optional(z.boolean()), saved: z.optional(z.boolean()) })
      .check(z.refine(isNotEmpty)),
  ),
);

/** What isn't named stays as it is. */
export type TodayMomentsReaction = z.infer<typeof reactionSchema>;

export const parseTodayMomentsReaction = (value: unknown): TodayMomentsReaction =>
  parse(reactionSchema, value, INVALID_REQUEST);

export const preferencesSchema = z.lazy(() =>
  compact(
    z
      .strictObject({ following: z.optional(z.boolean()), suppressed: z.optional(z.boolean()) })
      .check(z.refine(isNotEmpty)),
  ),
);

/** `following` applies to all the post's sources; `suppressed` asks for fewer such moments. */
export type TodayMomentsPreferences = z.infer<typeof preferencesSchema>;

export const parseTodayMomentsPreferencesMutation = (value: unknown): TodayMomentsPreferences =>
  parse(preferencesSchema, value, INVALID_REQUEST);

const pageQuery = z.lazy(() => z.strictObject(pageFields()));

export type TodayMomentsListQuery = Partial<z.infer<typeof pageQuery>>;

/** Comments come newest first, and so do a post's pieces of work. */
export const parseTodayMomentsCommentsQuery = (value: unknown) => parse(pageQuery, value, INVALID_REQUEST);
export const parseTodayMomentContinuityQuery = parseTodayMomentsCommentsQuery;
export const parseTodayMomentWorkItemActionQuery = parseTodayMomentsCommentsQuery;
export const parseTodayMomentSourceFollowQuery = parseTodayMomentsCommentsQuery;

export const commentMutationSchema = z.lazy(() =>
  compact(
    z.strictObject({
      /** A repeated request adds nothing. */
      clientRequestId: momentId,
      body: momentText(TODAY_MOMENTS_COMMENT_MAX_LENGTH).check(trims(), z.refine(isPlainText)),
      replyToCommentId: z.optional(momentId),
    }),
  ),
);

export type TodayMomentsCommentMutation = z.infer<typeof commentMutationSchema>;

export const parseTodayMomentsCommentMutation = (value: unknown): TodayMomentsCommentMutation =>
  parse(commentMutationSchema, value, INVALID_REQUEST);

export const parseTodayMomentsComments = (value: unknown): MomentsPage<TodayMomentsComment> =>
  parseMomentsPage(value, parseTodayMomentsComment);

/** A post's text in another language; `state` tells how its translation stands. */
export interface TodayMomentsBodyLanguage extends Omit<TodayMomentsBody, "bodyState"> {
  readonly postId: string;
  readonly state: TodayMomentsBody["bodyState"];
}

export function parseTodayMomentsBodyLanguage(value: unknown): TodayMomentsBodyLanguage {
  const record = isRecord(value) ? value : {};
  const { bodyState, ...body } = parseBodyLanguageFields(record, "state");
  return { postId: parse(momentId, record["postId"], INVALID_RESPONSE), ...body, state: bodyState };
}

/** What the companion is told of a moment that the member talks to it about. */
export interface TodayMomentContext {
  readonly postId: string;
  readonly body: string;
  readonly kind: TodayMomentsPost["kind"];
  readonly publishedAt: string;
  readonly sources: readonly (TodayMomentsSource & { readonly facts?: Readonly<Record<string, unknown>> })[];
  /** The latest ones, oldest first. */
  readonly comments: readonly { readonly author: string; readonly body: string }[];
}

const policyFields = () => ({
  /** Without it the companion writes nothing more. */
  enabled: z.boolean(),
  kinds: list(z.enum(TODAY_MOMENT_KINDS), TODAY_MOMENT_KINDS.length).check(uniqueBy()),
  /** What exceeds it waits for the next day, except for followed sources. */
  dailyLimit: integer(1, 50),
});

export const policyMutationSchema = z.lazy(() => z.strictObject(policyFields()));
const policySchema = z.lazy(() => z.object({ ...policyFields(), version: count }));

export type TodayMomentsPolicyMutation = z.infer<typeof policyMutationSchema>;
export type TodayMomentsPolicy = z.infer<typeof policySchema>;

export const parseTodayMomentsPolicyMutation = (value: unknown): TodayMomentsPolicyMutation =>
  parse(policyMutationSchema, value, INVALID_REQUEST);
export const parseTodayMomentsPolicy = (value: unknown): TodayMomentsPolicy =>
  parse(policySchema as Schema<TodayMomentsPolicy>, value, INVALID_RESPONSE);
