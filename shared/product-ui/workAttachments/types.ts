/*
 * Sets out what a loaded attachment preview holds and which calls a host supplies to read and
 * change attachments. The reading port stands alone, and the work item port extends it with
 * uploads and edits. Calls that change a stored file take its id together with a version, so
 * callers must pass both from the same record.
 */
import type { TextPreviewChunk, TextPreviewRequest } from "@corvane/client-sdk/files/textPreview.ts";
import type { AttachmentVersions } from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import type { FileBatchLifecycle } from "@corvane/client-sdk/files/uploadRecovery.ts";
import type { ReadyResourcePreview } from "../preview/types.ts";

export interface TextPreview {
  readonly chunk: TextPreviewChunk;
  /**
   * Fetches a further part of the text; the signal lets a viewer that is closed give up the
   * request.
   */
  readonly loadChunk: (request: TextPreviewRequest, signal: AbortSignal) => Promise<TextPreviewChunk>;
}

export interface ReadyAttachmentPreview extends Pick<
  ReadyResourcePreview,
  "status" | "kind" | "content" | "comments" | "frameUrl"
> {
  readonly textPreview?: TextPreview;
  /** A picked HTML file that the host serves until it is released. */
  readonly localHtml?: { readonly url: string; readonly release: () => void };
}

/**
 * `status` tells the two apart. Only a pending result has `retryAfterMs`, the wait in milliseconds
 * before the next try.
 */
export type AttachmentPreviewResult =
  | ReadyAttachmentPreview
  | { readonly status: "pending"; readonly retryAfterMs: number };

/** Fails with a message that is already translated. */
export type LoadPreview = (signal: AbortSignal) => Promise<AttachmentPreviewResult>;

export type AttachmentFile = Pick<WorkItemFile, "id" | "fileName" | "commentIds"> & {
  /**
   * Optional here, so that a file of unknown size can be previewed too.
   */
  readonly length?: number | undefined;
};

/** Reads stored files. */
export interface AttachmentSourcePort {
  readonly loadPreview: (file: AttachmentFile, signal: AbortSignal) => Promise<AttachmentPreviewResult>;
  readonly downloadHref: (file: AttachmentFile) => string;
  readonly inlineHref: (file: AttachmentFile) => string;
  readonly webPreviewHref: (file: AttachmentFile) => string;
}

export interface WorkAttachmentPort extends AttachmentSourcePort {
  readonly batch?: FileBatchLifecycle | undefined;
  readonly refresh: (workItemId: string) => Promise<readonly WorkItemFile[]>;
  /**
   * Resolves to the stored record, whose id can then be given to `replace`. With the purpose
   * "COMMENT" the file is a draft that the item doesn't list.
   */
  readonly upload: (
    workItemId: string,
    file: File,
    batchId?: string,
    purpose?: "COMMENT",
  ) => Promise<WorkItemFile>;
  readonly remove: (workItemId: string, fileId: string, version: number) => Promise<void>;
  readonly rename: (
    workItemId: string,
    fileId: string,
    version: number,
    name: string,
    commentId?: string,
  ) => Promise<void>;
  /**
   * `replacementId` names a file that has been uploaded already, so the upload has to finish
   * first.
   */
  readonly replace: (
    workItemId: string,
    fileId: string,
    version: number,
    replacementId: string,
  ) => Promise<void>;
  /** Resolves to the URL of the editor's frame. */
  readonly openEditor: (workItemId: string, file: AttachmentFile) => Promise<string>;
  readonly compareVersions: (workItemId: string, file: AttachmentFile) => Promise<AttachmentVersions>;
  readonly compareSource: (
    workItemId: string,
    file: AttachmentFile,
    version: number,
    attemptId?: string,
  ) => Promise<{ readonly frameUrl: string }>;
  /** The route of the file's own tab; with the item, that tab offers versions and editing. */
  readonly previewHref: (file: AttachmentFile, workItemId?: string) => string;
}
