import type { AttachmentEvidenceTarget } from "@corvane/client-sdk/files/evidence.ts";
import type { FileTarget, ReadyResourcePreview } from "../types.ts";

/** A viewer shows one file. When that is read again, `preview` changes, and the reader's place stays. */
export interface ViewerProps {
  readonly file: FileTarget;
  readonly name: string;
  readonly preview: ReadyResourcePreview;
  /** A cited passage to open at. */
  readonly evidence?: AttachmentEvidenceTarget | undefined;
}
