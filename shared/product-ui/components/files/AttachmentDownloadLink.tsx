/*
 * Renders a link styled as a compact button that asks the browser to save an attachment under its
 * own file name; the caller builds the URL, so any attachment type with a `fileName` fits.
 */
import Download from "lucide-react/icons/download";
import { Button } from "../buttons/Button.tsx";

interface AttachmentDownloadLinkProps<Attachment> {
  readonly attachment: Attachment;
  /**
   * Also the accessible name; without it only the icon shows and the file name is read instead.
   */
  readonly attachmentDownloadLabel?: string | undefined;
  readonly attachmentUrl: (attachment: Attachment, purpose: "download") => string;
}

export function AttachmentDownloadLink<Attachment extends { readonly fileName: string }>({
  attachment,
  attachmentDownloadLabel: label,
  attachmentUrl,
}: AttachmentDownloadLinkProps<Attachment>) {
  return (
    <Button asChild size="compact">
      <a
        href={attachmentUrl(attachment, "download")}
        download={attachment.fileName}
        aria-label={label ?? attachment.fileName}
      >
        <Download aria-hidden="true" size={14} />
        {label && <span className="max-sm:sr-only">{label}</span>}
      </a>
    </Button>
  );
}
