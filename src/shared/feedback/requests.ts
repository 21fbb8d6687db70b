/*
 * Declares the calls for sending feedback and following it up, with readers that rebuild the input
 * from its known fields. A new report and a later comment share the same attachment rules and the
 * same optional request id.
 */
import type {
  ProductFeedbackAttachmentContent,
  ProductFeedbackContext,
  ProductFeedbackFile,
  ProductFeedbackHistoryPage,
  ProductFeedbackInput,
  ProductFeedbackItem,
  ProductFeedbackReceipt,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { request, requestGroup } from "../ipc/contract.ts";
import { argument, integer, oneOf, optional, parsed, recordReader, text } from "../ipc/fields.ts";
import { readBytes, refusePayload } from "../ipc/payload.ts";

const MAX_FILES = 5;
/**
 * For each file, 26,214,400 bytes; with five files, one call can carry 131,072,000 bytes of
 * content.
 */
const MAX_FILE_BYTES = 25 * 1024 * 1024;

const readFile = recordReader(
  text("fileName"),
  text("mediaType"),
  argument("bytes", (payload, key) => readBytes(payload, key, false, MAX_FILE_BYTES)),
);

/**
 * The count is checked before any file is read, and one bad file refuses the whole list. An empty
 * list is valid. `Array.from` also visits the holes of a sparse array, which `map` would skip, so
 * a hole reaches `readFile` as undefined.
 */
export const readProductFeedbackAttachments = (value: unknown): readonly ProductFeedbackFile[] =>
  Array.isArray(value) && value.length <= MAX_FILES ? Array.from(value, readFile) : refusePayload();

const attachments = parsed("attachments", readProductFeedbackAttachments);

export const readProductFeedbackInput: (value: unknown) => ProductFeedbackInput = recordReader(
  oneOf("category", ["BUG", "IDEA"]),
  text("title"),
  text("message"),
  text("currentPath"),
  oneOf("clientType", ["DESKTOP"]),
  text("clientVersion"),
  text("systemVersion"),
  attachments,
);

const workspaceId = text("workspaceId");
const feedbackId = text("feedbackId");
/** The same for each attempt to send the same, which then arrives once. */
const requestId = optional(text("requestId"));

export const feedbackRequests = requestGroup("feedback", {
  submit: request(
    workspaceId,
    parsed("feedback", readProductFeedbackInput),
    requestId,
  ).returns<ProductFeedbackReceipt>(),
  context: request(workspaceId).returns<ProductFeedbackContext>(),
  history: request(workspaceId, integer("page"), integer("pageSize")).returns<ProductFeedbackHistoryPage>(),
  detail: request(workspaceId, feedbackId).returns<ProductFeedbackItem>(),
  markReplyRead: request(workspaceId, feedbackId).returns<void>(),
  comment: request(
    workspaceId,
    feedbackId,
    text("content"),
    attachments,
    requestId,
  ).returns<ProductFeedbackItem>(),
  close: request(workspaceId, feedbackId).returns<ProductFeedbackItem>(),
  attachment: request(workspaceId, feedbackId, text("fileId")).returns<ProductFeedbackAttachmentContent>(),
});
