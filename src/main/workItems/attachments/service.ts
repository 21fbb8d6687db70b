import { attachmentDownloads } from "./downloads.ts";
import type { AttachmentOptions } from "./options.ts";
import { attachmentPreviews } from "./previews.ts";
import { attachmentReferences } from "./references.ts";
import { attachmentStreams } from "./streams.ts";
import { attachmentUploads } from "./uploads.ts";

/** The files of work items. Pages get records, bytes and registered viewer URLs; never a token or a signed URL. */
export function createWorkItemAttachmentsService(options: AttachmentOptions) {
  const streams = attachmentStreams(options);
  return {
    ...attachmentUploads(options),
    ...attachmentReferences(options),
    ...attachmentPreviews(options),
    ...attachmentDownloads(options, streams),
    ...streams,
  };
}

export type WorkItemAttachmentsService = ReturnType<typeof createWorkItemAttachmentsService>;
