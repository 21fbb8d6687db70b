/*
 * Turns unknown response data into typed posts, sources, images, comments and work actions, or
 * throws one fixed error code. Field schemas check each value by itself, then refinements check
 * what must agree between fields. The post schema nests the others and adds the rules that span
 * the whole post, such as that its comments and actions carry its id. The types are inferred from
 * the schemas, so a changed schema changes the type too. Schemas are lazy, so they are built at
 * first use and may mention functions and schemas that stand further down.
 */
import * as z from "zod/mini";
import { digitalPartnerAvatars } from "../../agents/digitalPartner.ts";
import { parse, withCode, type Schema } from "../../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  integer,
  list,
  mapped,
  sha256Hex,
  uniqueBy,
  uuid,
} from "../../validation/schemas.ts";
import {
  hasControlCharacter,
  isDateString,
  isOneOf,
  isPlainText,
  isUuid,
  type ValueRecord,
} from "../../validation/values.ts";
import { artworkSchema } from "./artwork.ts";
import {
  INVALID_RESPONSE,
  momentId,
  momentText,
  nullAsAbsent,
  pictureName,
  supportedLocale,
} from "./fields.ts";
import { MOMENT_IMAGE_TYPES } from "./images.ts";

/** Short posts that the member's companion writes about their work. */

export const TODAY_MOMENT_KINDS = ["work-update", "discovery", "artifact"] as const;
export type TodayMomentKind = (typeof TODAY_MOMENT_KINDS)[number];

export const TODAY_MOMENT_SOURCE_TYPES = ["WORK_ITEM", "PROJECT", "TODO", "NEWS", "MEMORY_TOPIC"] as const;

/**
 * Shared by work actions and by the comments that report their end. A status added here becomes
 * valid in both, and isActionConsistent will then demand a result source and comment for it.
 */
export const TODAY_MOMENTS_WORK_RESULT_STATUSES = [
  "succeeded",
  "succeeded-no-output",
  "completed-degraded",
  "failed",
  "cancelled",
  "usage-limited",
  "budget-limited",
] as const;
/**
 * The four before the results are work that hasn't ended. Of these, "draft" has no binding yet and
 * the other three must have one.
 */
export const TODAY_MOMENTS_WORK_ACTION_STATUSES = [
  "draft",
  "bound",
  "running",
  "waiting",
  ...TODAY_MOMENTS_WORK_RESULT_STATUSES,
] as const;
export type TodayMomentsWorkResultStatus = (typeof TODAY_MOMENTS_WORK_RESULT_STATUSES)[number];

export const isMomentWorkResult = (status: unknown): status is TodayMomentsWorkResultStatus =>
  isOneOf(status, TODAY_MOMENTS_WORK_RESULT_STATUSES);

export const TODAY_MOMENTS_COMMENT_MAX_LENGTH = 2000;
export const MAX_MOMENT_PROMPT = 30_000;
export const MAX_MOMENT_BODY = 4000;
export const MAX_MOMENT_SOURCES = 20;
export const MAX_MOMENT_IMAGES = 9;
export const MAX_MOMENT_RESULT_FILES = 20;

/**
 * Unlike the texts made with momentText, these may be empty, as a name can be.
 */
const optionalText = (max: number) => boundedString(max).check(z.refine(isPlainText));

/**
 * A zone is required, as "Z" or an offset such as "+08:00"; without one the text would mean a
 * different instant on each computer. The pattern checks only the shape and would let month 99
 * through, so isDateString has to follow.
 */
const timestamp = z.lazy(() =>
  momentText(40).check(z.regex(/^\d{4}-\d{2}-\d{2}T[^]*(?:Z|[+-]\d{2}:\d{2})$/), z.refine(isDateString)),
);

const hasTranslation = ({ bodyState }: { readonly bodyState: string }) => bodyState === "ready";

/**
 * A function, because both the body schema and the post schema spread these fields. The body may
 * be three times as long as the original, which leaves room for a translation; in the other states
 * it must equal the original and so keeps to 4000.
 */
const bodyFields = () => ({
  /** In the reader's language when there is a translation, else as written. */
  body: momentText(12_000),
  locale: supportedLocale,
  originalBody: momentText(MAX_MOMENT_BODY),
  originalLocale: supportedLocale,
  bodyState: z.enum(["original", "ready", "pending", "unavailable"]),
});

const bodySchema = z.lazy(() => z.object(bodyFields()).check(z.refine(isBodyConsistent)));

export type TodayMomentsBody = z.infer<z.ZodMiniObject<ReturnType<typeof bodyFields>>>;

/** Only a finished translation may differ from the text as written. */
function isBodyConsistent(fields: TodayMomentsBody): boolean {
  // With "ready" nothing is compared, so a translation may also happen to equal the original. With
  // "pending", a locale of zh-CN beside an original in en-US is refused, even if the texts are
  // equal.
  return (
    hasTranslation(fields) || (fields.locale === fields.originalLocale && fields.body === fields.originalBody)
  );
}

/** `stateField` names the record's field that holds the state of the translation. */
export const parseBodyLanguageFields = (record: ValueRecord, stateField: string): TodayMomentsBody =>
  parse(bodySchema, { ...record, bodyState: record[stateField] }, INVALID_RESPONSE);

/**
 * The key is "companion:" and a UUID, 46 characters in all. Another prefix, or anything after the
 * UUID, is refused.
 */
const publisherSchema = z.lazy(() =>
  z.object({
    key: momentText(100).check(
      z.refine((key) => key.startsWith("companion:") && isUuid(key.slice("companion:".length))),
    ),
    name: optionalText(200),
    avatar: z.enum(digitalPartnerAvatars),
    identity: optionalText(400),
  }),
);

export type TodayMomentsPublisher = z.infer<typeof publisherSchema>;

export const parseTodayMomentsPublisher = (value: unknown): TodayMomentsPublisher =>
  parse(publisherSchema, value, INVALID_RESPONSE);

/**
 * The pattern ignores no case: the 32 hexadecimal digits must be small letters and numbers.
 */
const MEMORY_TOPIC = /^(?:en-US|zh-CN|ja-JP|ko-KR):[0-9a-f]{32}$/;

/** In the form of the URL standard. */
const secureUrl: Schema<string> = z.lazy(() =>
  mapped(
    momentText(2000).check(
      z.refine((text) => {
        const url = URL.parse(text);
        return url?.protocol === "https:" && url.hostname !== "" && url.username + url.password === "";
      }),
    ),
    (text) => new URL(text).href,
  ),
);

/**
 * A null address counts as absent, so news with `url: null` is refused just like news without the
 * field.
 */
export const sourceSchema = z.lazy(() =>
  compact(
    z
      .object({
        type: z.enum(TODAY_MOMENT_SOURCE_TYPES),
        sourceId: momentText(300),
        title: momentText(400),
        url: nullAsAbsent(secureUrl),
      })
      .check(
        z.refine(({ type, sourceId, url }) => {
          if (type === "NEWS") return url !== undefined;
          // A memory topic must have no address and an id in the form above. The remaining types
          // may have an address or not, and their id is free text.
          return type !== "MEMORY_TOPIC" || (url === undefined && MEMORY_TOPIC.test(sourceId));
        }),
      ),
  ),
);

export type TodayMomentsSource = z.infer<typeof sourceSchema>;

export const parseTodayMomentsSource = (value: unknown): TodayMomentsSource =>
  parse(sourceSchema, value, INVALID_RESPONSE);

const imageSchema = z.lazy(() =>
  z.object({ fileId: uuid, fileName: pictureName(255), mediaType: z.enum(MOMENT_IMAGE_TYPES) }),
);

export type TodayMomentsImage = z.infer<typeof imageSchema>;

export const parseImage = (value: unknown): TodayMomentsImage => parse(imageSchema, value, INVALID_RESPONSE);

/**
 * Both kinds of comment spread these first and then replace some of them. The order matters:
 * spread last, the general `authorType` would overwrite the literal that tells the kinds apart.
 */
const commentFields = () => ({
  id: momentId,
  postId: momentId,
  authorType: z.enum(["user", "companion"]),
  body: momentText(TODAY_MOMENTS_COMMENT_MAX_LENGTH),
  createdAt: timestamp,
  /** Of a member's comment: whether the companion has answered. */
  replyState: z.enum(["pending", "replied", "unavailable"]),
  replyToCommentId: nullAsAbsent(momentId),
  /** With them the companion reports how a piece of work has ended. */
  workActionId: nullAsAbsent(momentId),
  resultStatus: nullAsAbsent(z.enum(TODAY_MOMENTS_WORK_RESULT_STATUSES)),
});

/**
 * nullAsAbsent(z.never()) admits a field only when it is null or missing, so neither kind can
 * carry the other's fields. A companion's comment has the work action and its result status
 * together or has neither.
 */
const commentSchema = z.lazy(() =>
  compact(
    z.discriminatedUnion("authorType", [
      z
        .object({
          ...commentFields(),
          authorType: z.literal("companion"),
          replyState: z.literal("replied"),
          memberId: nullAsAbsent(z.never()),
          memberName: nullAsAbsent(z.never()),
          memberStatus: nullAsAbsent(z.never()),
        })
        .check(
          z.refine(
            ({ workActionId, resultStatus }) => (workActionId === undefined) === (resultStatus === undefined),
          ),
        ),
      z.object({
        ...commentFields(),
        authorType: z.literal("user"),
        workActionId: nullAsAbsent(z.never()),
        resultStatus: nullAsAbsent(z.never()),
        memberId: uuid,
        memberName: optionalText(200),
        memberStatus: z.enum(["ACTIVE", "REMOVED"]),
      }),
    ]),
  ),
);

export type TodayMomentsComment = z.infer<typeof commentSchema>;

export const parseTodayMomentsComment = (value: unknown): TodayMomentsComment =>
  parse(commentSchema, value, INVALID_RESPONSE);

const resultFileSchema = z.lazy(() =>
  z.object({
    fileId: momentId,
    sha256: sha256Hex,
    fileName: pictureName(255),
    mediaType: momentText(200),
  }),
);

/**
 * The annotation lets a bundler drop this call when nothing imports the result. Spaces are
 * allowed, as in "session 1", but control characters aren't.
 */
export const executionReference = /* @__PURE__ */ z.lazy(() =>
  momentText(512).check(z.refine((reference) => !hasControlCharacter(reference))),
);

/**
 * Kept apart from actionSchema, because isActionConsistent takes the type inferred from here; a
 * schema that contained its own check would need its type before it has one.
 */
const actionFields = z.lazy(() =>
  compact(
    z.object({
      id: momentId,
      postId: momentId,
      prompt: momentText(MAX_MOMENT_PROMPT),
      /** What the member has typed of it. Older versions didn't ask. */
      userText: nullAsAbsent(boundedString(MAX_MOMENT_PROMPT)),
      locale: supportedLocale,
      status: z.enum(TODAY_MOMENTS_WORK_ACTION_STATUSES),
      /** Where the work is done: a conversation and the place of its message. */
      origin: nullAsAbsent(z.enum(["web", "desktop"])),
      executionRef: nullAsAbsent(executionReference),
      turnSequence: nullAsAbsent(integer(1)),
      resultSource: nullAsAbsent(z.enum(["SERVER_SESSION", "DESKTOP_HOST_RECORD"])),
      resultCommentId: nullAsAbsent(momentId),
      files: list(resultFileSchema, MAX_MOMENT_RESULT_FILES).check(uniqueBy(({ fileId }) => fileId)),
      createdAt: timestamp,
      updatedAt: timestamp,
    }),
  ),
);

export type TodayMomentsWorkAction = z.infer<typeof actionFields>;

/**
 * Checks the fields against the status, from the binding to the result and its files. Later steps
 * rely on earlier ones: once the binding has passed, an origin of "web" surely comes with a
 * reference to test.
 */
function isActionConsistent(action: TodayMomentsWorkAction): boolean {
  const { status, origin, executionRef, turnSequence, resultSource, resultCommentId, files } = action;
  const binding = [origin, executionRef, turnSequence];
  // Refuses a draft with any part of a binding, and other work that lacks one. For running work
  // without an origin, the part is undefined (true) and the status is no draft (false); they
  // differ, so it is refused.
  if (binding.some((part) => (part === undefined) !== (status === "draft"))) return false;
  if (origin === "web" && !isUuid(executionRef)) return false;
  const isResult = isMomentWorkResult(status);
  // Here equality is the fault: an ended action that lacks a part gives true and true, an
  // unfinished one that has a part gives false and false.
  if ([resultSource, resultCommentId].some((part) => (part === undefined) === isResult)) return false;
  // Web work is reported by the server session and desktop work by the desktop's record, with no
  // mixing.
  if (resultSource !== undefined && (resultSource === "SERVER_SESSION") !== (origin === "web")) return false;
  if (status === "succeeded") return files.length > 0;
  // Work that failed, was cancelled or hit a limit may still have left files. Unfinished work and
  // "succeeded-no-output" may not.
  return files.length === 0 || (isResult && status !== "succeeded-no-output");
}

const actionSchema = z.lazy(() => actionFields.check(z.refine(isActionConsistent)));

/** With ids, the action must be that one. */
export function parseTodayMomentsWorkAction(
  value: unknown,
  postId?: string,
  actionId?: string,
): TodayMomentsWorkAction {
  const action = parse(actionSchema, value, INVALID_RESPONSE);
  // An id that isn't given falls back to the action's own, so that comparison can't fail.
  if ((postId ?? action.postId) !== action.postId || (actionId ?? action.id) !== action.id)
    throw new Error(INVALID_RESPONSE);
  return action;
}

/**
 * Like actionFields, this is separate so that its type exists before the checks across fields. At
 * most three comments and three actions come with a post, each id once.
 */
const postFields = z.lazy(() =>
  compact(
    z.object({
      id: momentId,
      ...bodyFields(),
      kind: z.enum(TODAY_MOMENT_KINDS),
      publishedAt: timestamp,
      publisher: publisherSchema,
      sources: list(sourceSchema, MAX_MOMENT_SOURCES),
      images: list(imageSchema, MAX_MOMENT_IMAGES).check(uniqueBy(({ fileId }) => fileId)),
      artwork: nullAsAbsent(withCode(artworkSchema, "TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID")),
      liked: z.boolean(),
      saved: z.boolean(),
      /** Whether the member follows one of its sources. */
      following: z.boolean(),
      /** The member wants fewer such moments. */
      suppressed: z.boolean(),
      commentCount: count,
      /** The latest ones. */
      comments: list(commentSchema, 3).check(uniqueBy(({ id }) => id)),
      workActions: list(actionSchema, 3).check(uniqueBy(({ id }) => id)),
    }),
  ),
);

export type TodayMomentsPost = z.infer<typeof postFields>;

/**
 * The artwork counts as a picture: eight images and an artwork fit, nine and an artwork don't. The
 * comments may be fewer than the count, since they are only the latest, but not more.
 */
export const postSchema = z.lazy(() =>
  postFields.check(
    z.refine(
      (post) =>
        isBodyConsistent(post) &&
        post.images.length + (post.artwork ? 1 : 0) <= MAX_MOMENT_IMAGES &&
        post.comments.length <= post.commentCount &&
        [...post.comments, ...post.workActions].every(({ postId }) => postId === post.id),
    ),
  ),
);

export const parseTodayMomentsPost = (value: unknown): TodayMomentsPost =>
  parse(postSchema, value, INVALID_RESPONSE);
