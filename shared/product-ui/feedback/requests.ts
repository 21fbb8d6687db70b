/*
 * Holds the history's query key, the texts for failed sends and the reading of files into bytes.
 */
import type { ProductFeedbackFile } from "@corvane/client-sdk/feedback/feedback.ts";
import type { ErrorTable } from "../data/errorMessage.ts";

export const HISTORY_KEY = ["feedback", "history"] as const;

export const SEND_ERRORS: ErrorTable = {
  DESENSITIZATION_FEEDBACK_FORMAT_UNSUPPORTED: "feedback.files.imagesOnly",
  DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_FAILED: "feedback.files.uploadFailed",
  DESKTOP_FEEDBACK_MESSAGE_INVALID: "feedback.textInvalid",
  DESKTOP_FEEDBACK_TITLE_INVALID: "feedback.textInvalid",
  FEEDBACK_CLOSED: "feedback.closed",
  fallback: "feedback.submitFailed",
};

/**
 * Keeps the order of the files. If one can't be read, the whole promise rejects and the form never
 * gets to `submit`.
 */
export const readFeedbackFiles = (files: readonly File[]): Promise<ProductFeedbackFile[]> =>
  Promise.all(
    files.map(async (file) => ({
      fileName: file.name,
      mediaType: file.type,
      bytes: new Uint8Array(await file.arrayBuffer()),
    })),
  );
