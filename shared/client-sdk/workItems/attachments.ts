import type { FilePreviewGrant } from "../files/previewGrant.ts";
import type { TextPreviewChunk } from "../files/textPreview.ts";

export const MAX_WORK_ATTACHMENT_BYTES = 100 * 1024 * 1024;

export const isAttachableSize = (bytes: number): boolean => bytes > 0 && bytes <= MAX_WORK_ATTACHMENT_BYTES;

export interface AttachmentSource {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

export interface AttachmentUpload extends AttachmentSource {
  readonly preparedAttachmentId?: string | undefined;
  /** The file belongs to the reply to this request. */
  readonly humanRequestId?: string | undefined;
  /** The item doesn't list the file until a comment or a replacement refers to it. */
  readonly purpose?: "COMMENT" | undefined;
}

export interface StagedAttachment {
  readonly id: string;
  readonly name: string;
}

export type AttachmentPreview =
  | { readonly status: "pending"; readonly retryAfterMs: number }
  | {
      readonly status: "ready";
      readonly kind: FilePreviewGrant["kind"] | "DOCUMENT";
      readonly mediaType: string;
      /** The text, the viewer's URL, or the media type of what is played or downloaded. */
      readonly content?: string;
      readonly bytes?: Uint8Array;
      readonly frameUrl?: string;
      readonly textChunk?: TextPreviewChunk;
    };

export interface AttachmentVersion {
  /** From 1, oldest first. */
  readonly version: number;
  readonly fileId: string;
  readonly fileName: string;
  readonly length: number;
  readonly createdAt: string;
  /** The run that delivered it. */
  readonly attemptId?: string | undefined;
}

export interface AttachmentVersions {
  readonly items: readonly AttachmentVersion[];
  /** Whether the deployment has an office editor, in which versions open as snapshots. */
  readonly hasOfficeEditor: boolean;
}

export interface AttachmentCompareSource {
  readonly frameUrl: string;
  readonly compareContentUrl: string;
  readonly fileName: string;
  readonly version: number;
}
