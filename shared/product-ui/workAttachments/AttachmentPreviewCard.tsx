/*
 * Draws one file as a list row with a thumbnail or type icon, its name and size, and a download
 * link and further actions where given. A click takes one of two paths: with an imageUrl the card
 * opens the picture in a dialog of its own, otherwise it calls onPreview and leaves the rest to
 * the caller. The dialog frame is exported, so that a caller can put other content in it.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { DEVELOPMENT_PACKAGE_NAME } from "@corvane/client-sdk/quickCreate/development.ts";
import Download from "lucide-react/icons/download";
import { useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../components/overlays/Dialog.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { MediaViewer } from "../preview/viewers/MediaViewer.tsx";

/**
 * Columns are at least 13rem wide and share what is left over: a list of 30rem has two, since a
 * third would need 40rem with the gaps.
 */
export const ATTACHMENT_GRID = "grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2";

/** A file over the page, open while it is mounted. */
export function PreviewDialog({
  name,
  onClose,
  children,
}: {
  readonly name: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}) {
  // The dialog is open for as long as it is rendered, so onClose has to make the caller stop
  // rendering it.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="full" aria-describedby={undefined} className="overflow-hidden">
        <DialogHeader className="border-b border-line">
          <DialogTitle className="truncate">{name}</DialogTitle>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  );
}

interface AttachmentPreviewCardProps {
  readonly fileName: string;
  /**
   * In bytes. Left out, the card shows no size.
   */
  readonly length?: number | undefined;
  /** A picture is its own thumbnail, and opens in a dialog in place of `onPreview`. */
  readonly imageUrl?: string | undefined;
  readonly downloadUrl?: string | undefined;
  readonly onPreview: () => void;
  readonly actions?: ReactNode;
}

/** A list item. */
export function AttachmentPreviewCard({
  fileName,
  length,
  imageUrl,
  downloadUrl,
  onPreview,
  actions,
}: AttachmentPreviewCardProps) {
  const [t, format] = [useTranslate(), useFormat()];
  // Holds the URL that failed and not a flag, so a new imageUrl gets its own try while the failed
  // one stays replaced by the type icon.
  const [failedUrl, setFailedUrl] = useState<string>();
  // The click looks at imageUrl alone, so a picture whose thumbnail failed still opens here.
  const [isOpen, setOpen] = useState(false);
  // For display and labels. The icon, the viewer's path and the download attribute take fileName
  // as it came.
  const name =
    fileName === DEVELOPMENT_PACKAGE_NAME ? t("work.development.repository") : visibleFileName(fileName);
  // Compared with undefined, so that an empty file's length of 0 is still formatted.
  const size = length === undefined ? undefined : format.bytes(length);
  return (
    <li className="flex h-11 min-w-0 items-center rounded-lg border border-line bg-surface pr-1 transition-colors has-[>button:first-child:hover]:border-edge">
      <button
        type="button"
        aria-label={t("work.attachments.preview", { name: [name, size].filter(Boolean).join(" ") })}
        className="flex h-full min-w-0 grow items-center gap-2 rounded-lg pr-1 pl-1.5 text-left"
        onClick={() => (imageUrl ? setOpen(true) : onPreview())}
      >
        <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-md bg-canvas">
          {imageUrl && imageUrl !== failedUrl ? (
            <img
              src={imageUrl}
              alt=""
              loading="lazy"
              className="size-8 object-cover"
              onError={() => setFailedUrl(imageUrl)}
            />
          ) : (
            <ProductFileTypeIcon filename={fileName} />
          )}
        </span>
        <span className="grid min-w-0">
          <span title={name} className="truncate text-sm/4.5">
            {name}
          </span>{" "}
          {size && <span className="text-xs/4 text-muted">{size}</span>}
        </span>
      </button>
      {downloadUrl && (
        <Button asChild iconOnly size="compact" tone="ghost" className="text-muted hover:text-ink">
          <a
            href={downloadUrl}
            download={fileName}
            title={t("common.download")}
            aria-description=""
            aria-label={t("work.attachments.download", { name })}
          >
            <Download aria-hidden="true" size={14} />
          </a>
        </Button>
      )}
      {actions}
      {isOpen && imageUrl && (
        <PreviewDialog name={name} onClose={() => setOpen(false)}>
          <MediaViewer
            file={{ path: fileName }}
            name={name}
            preview={{ status: "ready", kind: "IMAGE", content: imageUrl }}
          />
        </PreviewDialog>
      )}
    </li>
  );
}
