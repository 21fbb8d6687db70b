/*
 * Turns unknown values into checked records of what a moment was written from and of the links
 * between moments. A schema first fixes the shape, puts ids in lower case and drops absent keys.
 * Where more is needed, `require` then tests what the shape can't show: agreement with the
 * caller's post, with a request, or between the numbers of a page. A correction passes through
 * twice, as a request and as the receipt that is held against it.
 */
import * as z from "zod/mini";
import { parse, withCode } from "../../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  list,
  mapped,
  piped,
  sha256Hex,
  trimmed,
  uniqueBy,
} from "../../validation/schemas.ts";
import { isDateString, isRecord, parseJson } from "../../validation/values.ts";
import { INVALID_RESPONSE, MOMENT_PAGE_SIZES, momentId, nullAsAbsent } from "./fields.ts";
import { parseTodayMomentsPost, sourceSchema } from "./posts.ts";

/** What a moment was written from, and how moments follow on from each other. */

const INVALID = "TODAY_MOMENTS_EVIDENCE_RESPONSE_INVALID";
export const MAX_MOMENT_EVIDENCE = 3;
export const MAX_FROZEN_FACTS = 30_000;
export const MAX_CORRECTION_REASON = 2000;

const postId = z.lazy(() => mapped(momentId, (id) => id.toLowerCase()));
/**
 * The length is checked after trimming, so 2000 characters with spaces around them pass. The bound
 * given to `trimmed` is too large to decide anything.
 */
const correctionReason = z.lazy(() =>
  trimmed(Number.MAX_SAFE_INTEGER).check(z.maxLength(MAX_CORRECTION_REASON)),
);
/**
 * A zone is required. The pattern sees only where the digits stand and would let month 13 through,
 * so the date is tested as well.
 */
const timestamp = z.lazy(() =>
  z
    .string()
    .check(z.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/), z.refine(isDateString)),
);

/**
 * The strict object refuses unknown keys, and the schema of sources then checks the values under
 * its own error code. All keys are optional in the first step so that a missing one is left to the
 * second.
 */
const closedSource = z.lazy(() => {
  const any = z.optional(z.unknown());
  return piped(
    z.strictObject({ type: any, sourceId: any, title: any, url: any }),
    withCode(sourceSchema, INVALID_RESPONSE),
  );
});

/**
 * Accepts a missing key or null, and no other value.
 */
const absent = () => nullAsAbsent(z.never());

/**
 * Both states list the same keys, so an unknown state may carry nulls but no values. `compact`
 * then leaves the absent keys out.
 */
const sourceEvidenceSchema = z.lazy(() =>
  compact(
    z.discriminatedUnion("evidenceState", [
      z.strictObject({
        source: closedSource,
        evidenceState: z.literal("unknown"),
        fingerprint: absent(),
        frozenFactsJson: absent(),
        recordedAt: absent(),
        sourceVersion: absent(),
        occurredAt: absent(),
      }),
      z.strictObject({
        source: closedSource,
        evidenceState: z.literal("recorded"),
        fingerprint: sha256Hex,
        /** What the source said when the moment was written. */
        frozenFactsJson: boundedString(MAX_FROZEN_FACTS).check(
          z.refine((facts) => isRecord(parseJson(facts))),
        ),
        recordedAt: timestamp,
        sourceVersion: nullAsAbsent(z.string()),
        occurredAt: nullAsAbsent(timestamp),
      }),
    ]),
  ),
);

export type TodayMomentSourceEvidence = z.infer<typeof sourceEvidenceSchema>;

export const parseTodayMomentSourceEvidence = (value: unknown): TodayMomentSourceEvidence =>
  parse(sourceEvidenceSchema, value, INVALID);

/**
 * Two sources are the same when type and id agree, whatever their titles. Encoding the pair as
 * JSON keeps its parts apart, so different pairs can't give the same key.
 */
const evidenceSchema = z.lazy(() =>
  z.strictObject({
    postId,
    postDigest: sha256Hex,
    currentSourcesDigest: sha256Hex,
    sources: list(sourceEvidenceSchema, MAX_MOMENT_EVIDENCE).check(
      uniqueBy(({ source }) => JSON.stringify([source.type, source.sourceId])),
    ),
  }),
);

export type TodayMomentEvidence = z.infer<typeof evidenceSchema>;

const require = (isValid: boolean) => {
  if (!isValid) throw new Error(INVALID);
};

/** With a post's id, it must be the evidence of that post. */
export function parseTodayMomentEvidence(value: unknown, expectedPostId?: string): TodayMomentEvidence {
  const evidence = parse(evidenceSchema, value, INVALID);
  require(expectedPostId === undefined || evidence.postId === expectedPostId.toLowerCase());
  return evidence;
}

const linkFields = () => ({
  id: postId,
  previousPostId: postId,
  nextPostId: postId,
  createdAt: timestamp,
});

const correctionFields = () => ({
  ...linkFields(),
  relationType: z.literal("CORRECTION"),
  establishedBy: z.literal("USER_CONFIRMED"),
  reason: correctionReason,
});

const linkSchema = z.lazy(() =>
  compact(
    z.discriminatedUnion("relationType", [
      z.strictObject({
        ...linkFields(),
        relationType: z.literal("FOLLOW_UP"),
        establishedBy: z.literal("SOURCE_CHANGE"),
        reason: absent(),
        relatedPost: z.unknown(),
      }),
      z.strictObject({ ...correctionFields(), relatedPost: z.unknown() }),
    ]),
  ),
);

/** With the post whose links are listed, the related post must be the other one. */
export function parseTodayMomentContinuityLink(value: unknown, listedPostId?: string) {
  const { relatedPost: related, ...link } = parse(linkSchema, value, INVALID);
  const relatedPost = parseTodayMomentsPost(related);
  const { previousPostId, nextPostId } = link;
  // A link can't join a post to itself, and the related post must be one of its ends. For a link
  // from a to b that is listed for a, only b is accepted; listed for c, the link fails.
  require(previousPostId !== nextPostId && [previousPostId, nextPostId].includes(relatedPost.id));
  if (listedPostId !== undefined) {
    const listed = listedPostId.toLowerCase();
    require([previousPostId, nextPostId].includes(listed) && relatedPost.id !== listed);
  }
  return { ...link, relatedPost };
}

const pageSchema = z.lazy(() =>
  z.strictObject({
    total: count,
    page: count,
    pageSize: z.literal(MOMENT_PAGE_SIZES),
    items: list(z.unknown(), 100),
  }),
);

export function parseTodayMomentContinuityPage(value: unknown, listedPostId?: string) {
  const { items, ...rest } = parse(pageSchema, value, INVALID);
  const { total, page, pageSize } = rest;
  require(items.length <= Math.min(pageSize, total));
  // `count` lets 0 through, so the lower bound is tested here. 45 links at 20 a page give 3 pages;
  // with no links the quotient is 0, and Math.max keeps page 1 readable.
  require(page >= 1 && page <= Math.max(1, Math.ceil(total / pageSize)));
  const links = items.map((item) => parseTodayMomentContinuityLink(item, listedPostId));
  // A link id that occurs twice makes the set smaller than the list, and the whole page is
  // refused.
  require(new Set(links.map(({ id }) => id)).size === links.length);
  return { ...rest, items: links };
}

export type TodayMomentContinuityPage = ReturnType<typeof parseTodayMomentContinuityPage>;

export const correctionMutationSchema = z.lazy(() =>
  z.strictObject({
    /** The post that corrects this one. */
    nextPostId: postId,
    reason: correctionReason,
    clientRequestId: postId,
    confirmed: z.literal(true),
    expectedPreviousPostDigest: sha256Hex,
    expectedNextPostDigest: sha256Hex,
    expectedPreviousSourcesDigest: sha256Hex,
    expectedNextSourcesDigest: sha256Hex,
  }),
);

export type TodayMomentCorrectionMutation = z.infer<typeof correctionMutationSchema>;

export const parseTodayMomentCorrectionMutation = (value: unknown): TodayMomentCorrectionMutation =>
  parse(correctionMutationSchema, value, "TODAY_MOMENTS_EVIDENCE_REQUEST_INVALID");

const receiptSchema = z.lazy(() => z.strictObject(correctionFields()));

export type TodayMomentCorrectionReceipt = z.infer<typeof receiptSchema>;

/** With a post and the parsed request, the receipt must answer them. */
export function parseTodayMomentCorrectionReceipt(
  value: unknown,
  correctedPostId?: string,
  mutation?: TodayMomentCorrectionMutation,
): TodayMomentCorrectionReceipt {
  const receipt = parse(receiptSchema, value, INVALID);
  const { previousPostId, nextPostId, reason } = receipt;
  require(previousPostId !== nextPostId);
  require(correctedPostId === undefined || previousPostId === correctedPostId.toLowerCase());
  // Both sides went through the same schemas, so plain equality is enough. A request that wasn't
  // parsed first could fail here over a space or a capital letter.
  require(!mutation || (nextPostId === mutation.nextPostId && reason === mutation.reason));
  return receipt;
}
