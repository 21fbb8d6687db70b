/*
 * Shows one feedback attachment in a dialog and offers it for download. A single load supplies
 * both: the bytes become a Blob, which is kept in state for the download link and also handed to
 * the preview where the kind needs it. The footer appears once that Blob has a URL.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import type {
  ProductFeedbackAttachment,
  ProductFeedbackAttachmentContent,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import Download from "lucide-react/icons/download";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { contentUrl } from "../preview/contentUrl.ts";
import { AttachmentContent } from "../workAttachments/AttachmentContent.tsx";
import type { ReadyAttachmentPreview } from "../workAttachments/types.ts";
import { useAttachmentPreview } from "../workAttachments/useAttachmentPreview.ts";

/**
 * 262,144 bytes. A text of exactly this size is still decoded and shown.
 */
const MAX_SHOWN_TEXT_BYTES = 256 * 1024;

/**
 * Picks the way to show a file, and the order counts: a preview that came with the content wins,
 * then short text, then a media type accepted for one of the viewers. A text/plain file of 300 KB
 * is too long for the second step and goes on to the media check.
 */
function previewOf(
  { mediaType, bytes, preview }: ProductFeedbackAttachmentContent,
  content: Blob,
): ReadyAttachmentPreview {
  const status = "ready";
  if (preview) return { status, ...preview };
  if (mediaType.startsWith("text/") && bytes.length <= MAX_SHOWN_TEXT_BYTES)
    return { status, kind: "TEXT", content: decodeText(bytes) };
  // Takes the first kind that accepts the media type, so a file gets one viewer at most.
  const kind = (["IMAGE", "PDF", "VIDEO", "AUDIO"] as const).find((each) =>
    isSafePreviewMediaType(each, mediaType),
  );
  // Without a matching viewer the file is offered as a download, still with its content.
  return { status, kind: kind ?? "DOWNLOAD", content };
}

interface AttachmentViewerProps {
  readonly attachment: ProductFeedbackAttachment;
  readonly load: () => Promise<ProductFeedbackAttachmentContent>;
  readonly onClose: () => void;
}

/** Keeps the bytes out of the query cache: they go with the dialog. */
export function AttachmentViewer({ attachment, load, onClose }: AttachmentViewerProps) {
  const t = useTranslate();
  const [file, setFile] = useState<Blob>();
  // There is no URL until the file has loaded, and so no download button either.
  const url = contentUrl(file);
  // The attachment id identifies the preview. The loader also fills the file state, so the
  // download works even for a kind that can't be previewed.
  const state = useAttachmentPreview(attachment.id, async () => {
    try {
      const loaded = await load();
      // The media type is given to the Blob because the bytes alone don't carry it. The cast only
      // satisfies the type checker and copies nothing.
      const content = new Blob([loaded.bytes as Uint8Array<ArrayBuffer>], { type: loaded.mediaType });
      setFile(content);
      return previewOf(loaded, content);
    } catch (cause) {
      // Replaces the technical message with a translated one, and keeps the original error as the
      // cause.
      throw new Error(t("feedback.files.loadFailed"), { cause });
    }
  });
  const name = visibleFileName(attachment.fileName);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">{name}</DialogTitle>
        </DialogHeader>
        <div className="flex h-[60vh] min-h-0 flex-col border-t border-line">
          <AttachmentContent name={name} state={state} />
        </div>
        {url && (
          <DialogFooter className="border-t border-line">
            <Button asChild>
              <a href={url} download={attachment.fileName}>
                <Download aria-hidden="true" size={14} />
                {t("common.download")}
              </a>
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  );
}
