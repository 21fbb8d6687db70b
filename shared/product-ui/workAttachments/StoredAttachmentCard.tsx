/*
 * Fits a stored file to the attachment card, with links from the port. Its media type is worked
 * out from the name alone, and only one accepted as a picture gets an inline link.
 */
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import type { ReactNode } from "react";
import { AttachmentPreviewCard } from "./AttachmentPreviewCard.tsx";
import type { AttachmentFile, AttachmentSourcePort } from "./types.ts";

interface StoredAttachmentCardProps {
  readonly file: AttachmentFile;
  readonly port: AttachmentSourcePort;
  readonly onOpen: (file: AttachmentFile) => void;
  readonly actions?: ReactNode;
}

/**
 * With an inline link the card opens the picture itself, so onOpen is for the other files.
 */
export const StoredAttachmentCard = ({ file, port, onOpen, actions }: StoredAttachmentCardProps) => (
  <AttachmentPreviewCard
    fileName={file.fileName}
    length={file.length}
    imageUrl={
      isSafePreviewMediaType("IMAGE", attachmentUploadMediaType(file.fileName))
        ? port.inlineHref(file)
        : undefined
    }
    downloadUrl={port.downloadHref(file)}
    onPreview={() => onOpen(file)}
    actions={actions}
  />
);
