/*
 * Defines the limits, choices and data shapes of product feedback, from what a user submits to the
 * paged history with replies, comments and attachments. The limits are plain values for callers to
 * apply. Two small functions work on this data: one settles an attachment's media type before
 * upload, the other tells whether an item has an unread reply.
 */
import { attachmentUploadMediaType } from "../files/mediaTypes.ts";

/**
 * `as const` keeps the literal values, from which `FeedbackCategory` is derived, so a new entry
 * here also widens that type.
 */
export const FEEDBACK_CATEGORIES = ["BUG", "IDEA"] as const;
export const FEEDBACK_STATUSES = ["PENDING", "CONFIRMED", "RESOLVED", "CLOSED"] as const;
export const FEEDBACK_PAGE_SIZES: readonly number[] = [10, 20, 50, 100];
export const MAX_FEEDBACK_TITLE_LENGTH = 120;
export const MAX_FEEDBACK_TEXT_LENGTH = 4000;
export const PRODUCT_FEEDBACK_MAX_ATTACHMENTS = 5;
export const PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;

/** The only attachments that redaction can handle. */
export const FEEDBACK_IMAGE_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/webp"];

/**
 * A type added to `FEEDBACK_IMAGE_TYPES` is allowed here too, whereas "image/gif" is accepted
 * without counting as one of those images.
 */
export const PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES: readonly string[] = [
  ...FEEDBACK_IMAGE_TYPES,
  "image/gif",
  "video/mp4",
  "video/quicktime",
  "video/webm",
  "text/markdown",
  "text/plain",
  "application/pdf",
  "application/zip",
];

/** Systems declare no type for many files, so a known name takes precedence. */
export function productFeedbackAttachmentMediaType(fileName: string, declaredType: string): string {
  // Comes first so that "Trace.LOG" is plain text whatever type was declared for it.
  if (/\.log$/i.test(fileName)) return "text/plain";
  // Parameters and case are dropped before the lookup: "Text/Markdown; charset=utf-8" is passed on
  // as "text/markdown", and an empty type stays empty.
  return attachmentUploadMediaType(fileName, declaredType.split(";", 1)[0]?.trim().toLowerCase());
}

export type FeedbackCategory = (typeof FEEDBACK_CATEGORIES)[number];
export type FeedbackStatus = (typeof FEEDBACK_STATUSES)[number];

export interface ProductFeedbackFile {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

export interface ProductFeedbackInput {
  readonly category: FeedbackCategory;
  readonly title: string;
  readonly message: string;
  readonly currentPath: string;
  /**
   * A single literal, so another kind of client needs this type widened first.
   */
  readonly clientType: "DESKTOP";
  readonly clientVersion: string;
  readonly systemVersion: string;
  readonly attachments: readonly ProductFeedbackFile[];
}

export interface ProductFeedbackReceipt {
  readonly id: string;
  readonly submittedAt: string;
}

export interface ProductFeedbackContext {
  readonly submitterName: string;
  readonly organizationName: string;
  readonly workspaceName: string;
}

export interface ProductFeedbackAttachment {
  readonly id: string;
  readonly fileName: string;
  readonly mediaType: string;
  readonly length: number;
  readonly ordinal: number;
}

export interface ProductFeedbackComment {
  readonly id: string;
  readonly authorName: string;
  readonly content: string;
  readonly createdAt: string;
  readonly attachments: readonly ProductFeedbackAttachment[];
}

/**
 * Takes `id` and `submittedAt` from the receipt, so a change to the receipt also changes each
 * history item.
 */
export interface ProductFeedbackItem extends ProductFeedbackReceipt {
  readonly category: FeedbackCategory;
  readonly title: string;
  readonly message: string;
  readonly status: FeedbackStatus;
  /** Empty until support has answered. */
  readonly reply: string;
  readonly replyRead: boolean;
  readonly replyAt?: string;
  readonly attachments: readonly ProductFeedbackAttachment[];
  readonly comments: readonly ProductFeedbackComment[];
}

export interface ProductFeedbackHistoryPage {
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
  /** Among all of the user's feedback, not only this page's. */
  readonly hasUnreadReply: boolean;
  readonly items: readonly ProductFeedbackItem[];
}

export interface ProductFeedbackAttachmentContent extends ProductFeedbackFile {
  /** `content` is the URL of the office viewer. */
  readonly preview?: { readonly kind: "OFFICE" | "SPREADSHEET"; readonly content: string };
}

/**
 * An unanswered item has `reply` "" and isn't unread, even while `replyRead` is false. This judges
 * one item, so it can't replace the page's own flag.
 */
export const hasUnreadReply = ({ reply, replyRead }: ProductFeedbackItem): boolean =>
  reply !== "" && !replyRead;
