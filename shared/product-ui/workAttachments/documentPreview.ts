import type { DocumentPreview } from "@corvane/client-sdk/files/previewGrant.ts";
import type { ReadyAttachmentPreview } from "./types.ts";

/** What the control plane has read or converted, as the viewers take it. */
export const documentPreview = ({ kind, mediaType, content }: DocumentPreview): ReadyAttachmentPreview => ({
  status: "ready",
  kind,
  content:
    typeof content === "string"
      ? content
      : new Blob([content as Uint8Array<ArrayBuffer>], { type: mediaType }),
});
