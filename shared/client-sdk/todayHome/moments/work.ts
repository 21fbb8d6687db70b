/*
 * Checks what is sent to start a piece of work, to bind it to a conversation and to report its end
 * on the desktop. The binding and the result both carry `executionRef` and `turnSequence`, which
 * name the same place. Requests are strict and refuse unknown keys, and they fail with the request
 * code; actions that come back go through the parser for responses in posts.ts.
 */
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import {
  boundedString,
  integer,
  list,
  sha256Hex,
  timestamp,
  trims,
  uniqueBy,
} from "../../validation/schemas.ts";
import { parseMomentsPage } from "./feed.ts";
import { INVALID_REQUEST, momentId, momentText, supportedLocale, type MomentsPage } from "./fields.ts";
import {
  executionReference,
  MAX_MOMENT_PROMPT,
  MAX_MOMENT_RESULT_FILES,
  parseTodayMomentsWorkAction,
  type TodayMomentsWorkAction,
} from "./posts.ts";

/** Work that the companion does about a moment, in a conversation on the member's desktop. */

export const workDraftSchema = z.lazy(() =>
  z.strictObject({
    /** A repeated request makes no second one. */
    clientRequestId: momentId,
    prompt: momentText(MAX_MOMENT_PROMPT).check(trims()),
    /** What the member has typed of it. */
    userText: z.optional(boundedString(MAX_MOMENT_PROMPT)),
    locale: supportedLocale,
  }),
);

export type TodayMomentsWorkActionDraft = z.infer<typeof workDraftSchema>;

export const parseTodayMomentsWorkActionDraft = (value: unknown): TodayMomentsWorkActionDraft =>
  parse(workDraftSchema, value, INVALID_REQUEST);

/**
 * Passing the post's id on makes an action of another post throw, even if it is valid in itself.
 */
export const parseTodayMomentsWorkActions = (
  value: unknown,
  postId: string,
): MomentsPage<TodayMomentsWorkAction> =>
  parseMomentsPage(value, (item) => parseTodayMomentsWorkAction(item, postId));

/**
 * The same three fields that an action must have together as soon as it is no longer a draft.
 */
export const workBindingSchema = z.lazy(() =>
  z.strictObject({
    origin: z.enum(["web", "desktop"]),
    executionRef: executionReference,
    turnSequence: integer(1),
  }),
);

export type TodayMomentsWorkActionBinding = z.infer<typeof workBindingSchema>;

export const parseTodayMomentsWorkActionBinding = (value: unknown): TodayMomentsWorkActionBinding =>
  parse(workBindingSchema, value, INVALID_REQUEST);

/**
 * Written with underscores, while the statuses of an action have hyphens: "completed_degraded"
 * here is "completed-degraded" there, so the two can't be compared directly.
 */
export const MOMENT_WORK_END_STATES = [
  "completed",
  "completed_degraded",
  "failed",
  "cancelled",
  "usage_limited",
  "budget_limited",
] as const;

export const momentWorkFileSchema = z.lazy(() => z.strictObject({ fileId: momentId, sha256: sha256Hex }));

export type MomentWorkFileRef = z.infer<typeof momentWorkFileSchema>;

/**
 * There is no origin, as this is the desktop's own report. A file may be listed once, even if the
 * digests differ.
 */
export const desktopWorkResultSchema = z.lazy(() =>
  z.strictObject({
    executionRef: executionReference,
    turnSequence: integer(1),
    state: z.enum(MOMENT_WORK_END_STATES),
    completedAt: timestamp,
    fileRefs: list(momentWorkFileSchema, MAX_MOMENT_RESULT_FILES).check(uniqueBy(({ fileId }) => fileId)),
  }),
);

export type TodayMomentsDesktopWorkResult = z.infer<typeof desktopWorkResultSchema>;

export const parseTodayMomentsDesktopWorkResult = (value: unknown): TodayMomentsDesktopWorkResult =>
  parse(desktopWorkResultSchema, value, INVALID_REQUEST);
