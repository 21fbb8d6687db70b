import {
  FEEDBACK_CATEGORIES,
  MAX_FEEDBACK_TEXT_LENGTH,
  MAX_FEEDBACK_TITLE_LENGTH,
  PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
  productFeedbackAttachmentMediaType,
  type ProductFeedbackFile,
  type ProductFeedbackInput,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { parse, withCode } from "@corvane/client-sdk/validation/parse.ts";
import { list, mapped, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

export const ATTACHMENT_INVALID = "DESKTOP_FEEDBACK_ATTACHMENT_INVALID";
const MAX_PATH_LENGTH = 500;

/** A query or fragment may hold the user's data, so only the path is sent. */
const currentPath = mapped(multiline(Infinity, 1), (route) => route.replace(/[?#].*/s, "")).check(
  z.refine((path) => path.startsWith("/") && !path.includes("\\") && path.length <= MAX_PATH_LENGTH),
);

const file = mapped(
  z.object({ fileName: multiline(255, 1), mediaType: z.string(), bytes: z.instanceof(Uint8Array) }),
  (each) => ({ ...each, mediaType: productFeedbackAttachmentMediaType(each.fileName, each.mediaType) }),
).check(
  z.refine(
    ({ mediaType, bytes }) =>
      PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES.includes(mediaType) &&
      bytes.length > 0 &&
      bytes.length <= PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
  ),
);

const files = list(file, PRODUCT_FEEDBACK_MAX_ATTACHMENTS);

/** The first bad field decides the code. */
const input = z.object({
  category: withCode(z.enum(FEEDBACK_CATEGORIES), "DESKTOP_FEEDBACK_CATEGORY_INVALID"),
  title: withCode(multiline(MAX_FEEDBACK_TITLE_LENGTH, 1), "DESKTOP_FEEDBACK_TITLE_INVALID"),
  message: withCode(multiline(MAX_FEEDBACK_TEXT_LENGTH, 1), "DESKTOP_FEEDBACK_MESSAGE_INVALID"),
  currentPath: withCode(currentPath, "DESKTOP_FEEDBACK_PATH_INVALID"),
  clientVersion: multiline(64, 1),
  systemVersion: multiline(200, 1),
  clientType: z.literal("DESKTOP"),
  attachments: list(withCode(file, ATTACHMENT_INVALID), PRODUCT_FEEDBACK_MAX_ATTACHMENTS),
});

export const validateFeedbackAttachments = (value: unknown): ProductFeedbackFile[] =>
  parse(files, value, ATTACHMENT_INVALID);

export const validateInput = (value: unknown): ProductFeedbackInput =>
  parse(input, value, "DESKTOP_FEEDBACK_ENVIRONMENT_INVALID");
