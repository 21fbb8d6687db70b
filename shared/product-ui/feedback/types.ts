import type {
  ProductFeedbackAttachmentContent,
  ProductFeedbackFile,
  ProductFeedbackHistoryPage,
  ProductFeedbackInput,
  ProductFeedbackItem,
  ProductFeedbackReceipt,
} from "@corvane/client-sdk/feedback/feedback.ts";

export interface FeedbackActions {
  readonly submit: (input: ProductFeedbackInput) => Promise<ProductFeedbackReceipt>;
  readonly loadHistory: (page: number, pageSize: number) => Promise<ProductFeedbackHistoryPage>;
  readonly loadAttachment: (feedbackId: string, fileId: string) => Promise<ProductFeedbackAttachmentContent>;
  readonly comment: (
    feedbackId: string,
    content: string,
    files: readonly ProductFeedbackFile[],
  ) => Promise<ProductFeedbackItem>;
  readonly close: (feedbackId: string) => Promise<ProductFeedbackItem>;
  readonly markReplyRead: (feedbackId: string) => Promise<void>;
}

/** What is sent along, and shown to the user beforehand. */
export interface FeedbackEnvironment extends Pick<
  ProductFeedbackInput,
  "clientVersion" | "systemVersion" | "currentPath"
> {
  readonly submitterName: string;
  readonly organizationName: string;
}
