/*
 * Describes the control plane's feedback answers, which the service parses before it passes them
 * on. Small pieces for text, ids and times build up to attachments, comments, items and finally a
 * page of history.
 */
import {
  FEEDBACK_CATEGORIES,
  FEEDBACK_STATUSES,
  MAX_FEEDBACK_TEXT_LENGTH,
  MAX_FEEDBACK_TITLE_LENGTH,
  PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
} from "@corvane/client-sdk/feedback/feedback.ts";
import {
  boundedString,
  compact,
  count,
  integer,
  list,
  multiline,
  piped,
  timestamp,
  uuid,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

const text = (max: number) => multiline(max, 1);
const id = piped(text(64), uuid);
const time = piped(text(80), timestamp);

/**
 * Lower-casing comes before the lookup, so "Image/PNG" is accepted and kept as "image/png". The
 * download later compares its lower-cased content type with this value.
 */
const attachments = list(
  z.object({
    id,
    fileName: text(255),
    mediaType: text(120).check(
      z.toLowerCase(),
      z.refine((type) => PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES.includes(type)),
    ),
    length: integer(1, PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES),
    ordinal: count,
  }),
  PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
);

const comment = z.object({
  id,
  authorName: text(120),
  content: boundedString(MAX_FEEDBACK_TEXT_LENGTH),
  createdAt: time,
  attachments: withFallback(attachments, []),
});

/**
 * The item's own attachments are required, while its comments have an empty list to fall back on.
 */
export const itemSchema = compact(
  z.object({
    id,
    category: z.enum(FEEDBACK_CATEGORIES),
    title: text(MAX_FEEDBACK_TITLE_LENGTH),
    message: text(MAX_FEEDBACK_TEXT_LENGTH),
    status: z.enum(FEEDBACK_STATUSES),
    reply: boundedString(MAX_FEEDBACK_TEXT_LENGTH),
    replyRead: z.boolean(),
    submittedAt: time,
    replyAt: z.optional(withFallback(timestamp, undefined)),
    attachments,
    comments: withFallback(list(comment), []),
  }),
);

/**
 * The requested page size also bounds the list of items in the answer.
 */
export const historySchema = (pageSize: number) =>
  z.object({
    page: z.int(),
    pageSize: z.int(),
    total: z.int(),
    hasUnreadReply: z.boolean(),
    items: list(itemSchema, pageSize),
  });

export const receiptSchema = z.object({ id, submittedAt: time });
/**
 * The version is kept because deleting an uploaded file needs it as well as the id.
 */
export const uploadSchema = z.object({ id: uuid, version: count });
export const contextSchema = z.object({
  submitterName: text(100),
  organizationName: text(100),
  workspaceName: text(100),
});
