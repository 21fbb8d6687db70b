/*
 * Turns the state of a preview into what the reader sees. The checks run in a fixed order: an
 * error, a conversion under way, a preview that isn't there yet, text in chunks, a web page in a
 * sandboxed frame, and then a viewer picked by kind and name. The first that applies is returned,
 * so the later steps can rely on a loaded preview.
 */
import { webPreviewSource } from "@corvane/client-sdk/documents/officeUrls.ts";
import type { AttachmentEvidenceTarget } from "@corvane/client-sdk/files/evidence.ts";
import FileQuestion from "lucide-react/icons/file-question-mark";
import { createElement, type ReactNode } from "react";
import { ErrorState } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SandboxedFrame } from "../preview/SandboxedFrame.tsx";
import { FileComments } from "../preview/viewers/FileComments.tsx";
import { PreviewLoading } from "../preview/viewers/PreviewLoading.tsx";
import { viewerFor } from "../preview/viewers/viewers.ts";
import { ChunkedText } from "./ChunkedText.tsx";
import type { PreviewState } from "./useAttachmentPreview.ts";

interface AttachmentContentProps {
  readonly name: string;
  readonly state: PreviewState;
  /** Where a player streams the file from. */
  readonly inlineUrl?: string | undefined;
  /** Where an HTML file runs, in a sandbox. */
  readonly webPreviewUrl?: string | undefined;
  readonly evidence?: AttachmentEvidenceTarget | undefined;
  /** Offered for a file that can't be shown. */
  readonly download?: ReactNode;
}

/** Fills a flex column with the viewer that fits a stored file. */
export function AttachmentContent({
  name,
  state,
  inlineUrl,
  webPreviewUrl,
  evidence,
  download,
}: AttachmentContentProps) {
  const t = useTranslate();
  const { preview, errorText, isConverting, retry } = state;
  if (errorText) return <ErrorState message={errorText} onRetry={retry} />;
  if (isConverting)
    return (
      <p role="status" className="m-auto text-muted">
        {t("attachment.converting")}
      </p>
    );
  if (!preview) return <PreviewLoading />;
  const { textPreview, localHtml, ...shown } = preview;
  // ChunkedText takes its source into state on mount only. Its key is the chunk's hash, so text
  // with other content gets a fresh one.
  if (textPreview)
    return (
      <ChunkedText key={textPreview.chunk.sha256} name={name} source={textPreview} evidence={evidence} />
    );
  // A page that already has a frameUrl goes on to the viewer below. Otherwise the URL of a local
  // page wins over the stored one.
  const pageUrl =
    shown.kind === "HTML_SANDBOX" &&
    !shown.frameUrl &&
    (localHtml?.url ?? webPreviewSource(webPreviewUrl ?? ""));
  if (pageUrl) return <SandboxedFrame title={name} url={pageUrl} />;
  const viewer = viewerFor(shown, name);
  if (!viewer)
    return (
      <EmptyState icon={FileQuestion} title={t("desktop.workbench.preview.unsupported")} action={download} />
    );
  // Only video and audio have their content replaced by the URL, so an inlineUrl given with a PDF
  // changes nothing.
  const isStreamed = inlineUrl !== undefined && (shown.kind === "VIDEO" || shown.kind === "AUDIO");
  return (
    <>
      <FileComments comments={shown.comments} />
      {createElement(viewer, {
        file: { path: name },
        name,
        evidence,
        preview: isStreamed ? { ...shown, content: inlineUrl } : shown,
      })}
    </>
  );
}
