import * as z from "zod/mini";
import {
  FEEDBACK_CATEGORIES,
  MAX_FEEDBACK_TEXT_LENGTH,
  MAX_FEEDBACK_TITLE_LENGTH,
  PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
  type ProductFeedbackContext,
  type ProductFeedbackHistoryPage,
  type ProductFeedbackItem,
  type ProductFeedbackReceipt,
} from "../../feedback/feedback.ts";
import { boundedString, list, multiline, timestamp, uniqueBy, uuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

const sent = () => ({
  attachmentIds: list(uuid, PRODUCT_FEEDBACK_MAX_ATTACHMENTS).check(uniqueBy()),
  /** The same for each attempt to send the same. Its files are uploaded anew with each. */
  requestId: z.optional(uuid),
});

const submission = z.lazy(() =>
  z.object({
    category: z.enum(FEEDBACK_CATEGORIES),
    title: multiline(MAX_FEEDBACK_TITLE_LENGTH, 1),
    message: multiline(MAX_FEEDBACK_TEXT_LENGTH, 1),
    currentPath: boundedString(500, 1),
    clientType: z.enum(["DESKTOP", "WEB"]),
    clientVersion: multiline(64, 1),
    systemVersion: multiline(200, 1),
    ...sent(),
    consent: z.object({
      policyVersion: boundedString(20, 1),
      allowed: z.literal(true),
      updatedAt: timestamp,
    }),
  }),
);

const comment = z.lazy(() =>
  z
    .object({ content: boundedString(MAX_FEEDBACK_TEXT_LENGTH), ...sent() })
    .check(z.refine((value) => value.content.trim() !== "" || value.attachmentIds.length > 0)),
);

const ROOT = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const ONE = `${ROOT}/feedback/{feedbackId}`;
const SCOPE = ["tenantId", "workspaceId"] as const;

export const feedbackOperations = {
  getProductFeedbackContextV1: operation(
    `GET ${ROOT}/feedback-context`,
    ...SCOPE,
  ).returns<ProductFeedbackContext>(),
  listMyProductFeedbackV1: operation(
    `GET ${ROOT}/feedback`,
    ...SCOPE,
    "page",
    "pageSize",
  ).returns<ProductFeedbackHistoryPage>(),
  getMyProductFeedbackV1: operation(`GET ${ONE}`, ...SCOPE, "feedbackId").returns<ProductFeedbackItem>(),
  submitProductFeedbackV1: operation(`POST ${ROOT}/feedback`, ...SCOPE, body(submission))
    .creates()
    .role("VIEWER")
    .returns<ProductFeedbackReceipt>(),
  commentProductFeedbackV1: operation(`POST ${ONE}/comments`, ...SCOPE, "feedbackId", body(comment))
    .creates()
    .role("VIEWER")
    .returns<ProductFeedbackItem>(),
  closeProductFeedbackV1: operation(`POST ${ONE}:close`, ...SCOPE, "feedbackId")
    .role("VIEWER")
    .returns<ProductFeedbackItem>(),
  markProductFeedbackReplyReadV1: operation(`POST ${ONE}:read-reply`, ...SCOPE, "feedbackId").role("VIEWER"),
};
