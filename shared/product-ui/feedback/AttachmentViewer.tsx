import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type {
  ProductFeedbackAttachment,
  ProductFeedbackAttachmentContent,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import Download from "lucide-react/icons/download";
import { useEffect, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { Media } from "../components/media/Media.tsx";
import { Markdown } from "../components/text/Markdown.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

const MAX_SHOWN_TEXT_BYTES = 256 * 1024;

interface Loaded extends ProductFeedbackAttachmentContent {
  readonly url: string;
}

function Content({ fileName, mediaType, bytes, preview, url }: Loaded) {
  const t = useTranslate();
  if (preview) {
    return (
      <iframe
        title={fileName}
        src={preview.content}
        sandbox="allow-scripts allow-same-origin"
        className="h-[60vh] w-full"
      />
    );
  }
  if (mediaType.startsWith("image/"))
    return <img src={url} alt={fileName} className="mx-auto max-h-[60vh]" />;
  if (mediaType.startsWith("video/"))
    return <Media kind="video" url={url} aria-label={fileName} className="mx-auto max-h-[60vh]" />;
  if (!mediaType.startsWith("text/") || bytes.length > MAX_SHOWN_TEXT_BYTES)
    return <EmptyState title={t("feedback.files.noPreview")} />;
  const text = decodeText(bytes);
  return mediaType === "text/markdown" ? (
    <Markdown text={text} />
  ) : (
    <pre className="font-mono text-sm wrap-anywhere whitespace-pre-wrap">{text}</pre>
  );
}

interface AttachmentViewerProps {
  readonly attachment: ProductFeedbackAttachment;
  readonly load: () => Promise<ProductFeedbackAttachmentContent>;
  readonly onClose: () => void;
}

/** Keeps the bytes out of the query cache: they go with the dialog. */
export function AttachmentViewer({ attachment, load, onClose }: AttachmentViewerProps) {
  const t = useTranslate();
  const [loaded, setLoaded] = useState<Loaded>();
  const {
    mutate: start,
    reset,
    errorText,
  } = useMutation(load, {
    inlineError: true,
    errors: { fallback: "feedback.files.loadFailed" },
    onSuccess(content) {
      const blob = new Blob([content.bytes as Uint8Array<ArrayBuffer>], { type: content.mediaType });
      setLoaded({ ...content, url: URL.createObjectURL(blob) });
    },
  });
  useEffect(() => {
    start();
    return reset;
  }, [start, reset]);
  useEffect(() => loaded && (() => URL.revokeObjectURL(loaded.url)), [loaded]);

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large">
        <DialogHeader>
          <DialogTitle className="truncate">{visibleFileName(attachment.fileName)}</DialogTitle>
        </DialogHeader>
        <DialogBody>
          {loaded && <Content {...loaded} />}
          {!loaded &&
            (errorText ? <ErrorState message={errorText} onRetry={() => start()} /> : <LoadingState />)}
        </DialogBody>
        {loaded && (
          <DialogFooter>
            <Button asChild>
              <a href={loaded.url} download={loaded.fileName}>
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
