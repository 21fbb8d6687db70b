/*
 * Shows office files by URL in an OfficeFrame, as HTML in a DocumentFrame, or as the bare text and
 * pictures of slides. What the preview brings decides between them: a URL goes to the frame, while
 * the file itself is converted here. `useSourceView` runs those conversions and lets its callers
 * tell loading from failure. What can't be shown by the office and slides viewers ends in
 * NoPreview.
 */
import { convertLocalXlsxDocumentToHtml } from "@corvane/client-sdk/documents/spreadsheet/preview.ts";
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { laidOutExcerpt } from "@corvane/client-sdk/files/evidence.ts";
import { useEffect, useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DocumentFrame } from "../documents/DocumentFrame.tsx";
import { OfficeFrame } from "../documents/OfficeFrame.tsx";
import { readSlides } from "../documents/slides.ts";
import type { ReadyResourcePreview } from "../types.ts";
import { NoPreview } from "./NoPreview.tsx";
import { PreviewLoading } from "./PreviewLoading.tsx";
import { useText } from "./TextViewer.tsx";
import type { ViewerProps } from "./types.ts";

type Source = ReadyResourcePreview["annotationSource"];

/** What `read` makes of the file itself. Undefined while that first takes; no `value` when it failed. */
function useSourceView<Value>(source: Source, read: (bytes: Uint8Array) => Promise<Value>) {
  // Isn't reset when the source changes, so the former result stays until the next one arrives.
  const [loaded, setLoaded] = useState<{ readonly value?: Value }>();
  useEffect(() => {
    if (!source) return;
    let active = true;
    // The async wrapper turns a throw from `source()`, `bytes()` or `read` into a rejection, so
    // that any of them ends as `{}` and not as endless loading.
    (async () => read(await (source instanceof Blob ? source : await source()).bytes()))().then(
      (value) => active && setLoaded({ value }),
      () => active && setLoaded({}),
    );
    // Drops a result that comes after the source has changed or the viewer is gone. `read` is a
    // dependency too and must keep its identity: an inline function would start a new read after
    // each render.
    return () => void (active = false);
  }, [source, read]);
  return source && loaded;
}

function ContentOnlyNotice() {
  const t = useTranslate();
  return (
    <p className="shrink-0 border-b border-line bg-fill px-4 py-2 text-sm text-muted">
      {t("documentPreview.contentOnly")}
    </p>
  );
}

export function MarkupViewer({ file, name, preview, evidence }: ViewerProps) {
  const html = useText(preview.content);
  if (preview.frameUrl)
    return (
      <OfficeFrame
        url={preview.frameUrl}
        title={name}
        passage={evidence && laidOutExcerpt(evidence)}
        fallback={<NoPreview file={file} />}
      />
    );
  // `useText` gives an empty string while a Blob is being read, but also for an empty Blob. The
  // size check lets the latter through as an empty document instead of loading forever.
  if (!html && preview.content instanceof Blob && preview.content.size > 0) return <PreviewLoading />;
  return (
    <>
      {preview.contentOnly && <ContentOnlyNotice />}
      <DocumentFrame
        title={name}
        html={html}
        followsTheme={/^\.(?:docx|xlsx)$/.test(documentExtension(name))}
      />
    </>
  );
}

/**
 * Defined outside the component so that `useSourceView` sees the same function at each render.
 */
const readGrid = async (bytes: Uint8Array) =>
  new TextDecoder().decode(await convertLocalXlsxDocumentToHtml({ bytes, name: "" }));

/** A workbook that comes with its file is shown as a grid: printed pages have no cell addresses. */
export function OfficeViewer({ file, name, preview: { content, annotationSource }, evidence }: ViewerProps) {
  const wantsGrid = documentExtension(name) === ".xlsx" && annotationSource !== undefined;
  const grid = useSourceView(wantsGrid ? annotationSource : undefined, readGrid);
  if (wantsGrid && !grid) return <PreviewLoading />;
  // A failed or empty conversion doesn't end here: the workbook then goes to the frame if
  // `content` is a URL, and to NoPreview if it is a Blob.
  if (grid?.value) return <DocumentFrame title={name} html={grid.value} followsTheme />;
  const fallback = <NoPreview file={file} />;
  return typeof content === "string" ? (
    <OfficeFrame
      url={content}
      title={name}
      passage={evidence && laidOutExcerpt(evidence)}
      fallback={fallback}
    />
  ) : (
    fallback
  );
}

/** A presentation that nothing here can convert still shows what is on its slides. */
export function SlidesViewer({ file, preview }: ViewerProps) {
  const t = useTranslate();
  // `viewerFor` picks this viewer only if there is an `annotationSource`. Without one, `slides`
  // would stay undefined and the loading state would not end.
  const slides = useSourceView(preview.annotationSource, readSlides);
  if (!slides) return <PreviewLoading />;
  // Covers both a failed read, which has no `value`, and a presentation without slides.
  if (!slides.value?.length) return <NoPreview file={file} />;
  return (
    <>
      <ContentOnlyNotice />
      <div
        tabIndex={0}
        className="grid min-h-0 grow auto-rows-max grid-cols-1 gap-3 overflow-y-auto bg-canvas p-3 -outline-offset-2"
      >
        {slides.value.map(({ paragraphs, pictures }, index) => (
          <article
            key={index}
            data-page={index + 1}
            data-reflowed
            className="relative grid grid-cols-1 gap-2 rounded-lg border border-line bg-surface p-4 select-text"
          >
            <div className="text-xs text-muted select-none">
              {t("desktop.workbench.artifactEdits.page", { page: index + 1 })}
            </div>
            {paragraphs.map((text, position) => (
              <p
                key={position}
                className="wrap-anywhere whitespace-pre-wrap first-of-type:text-lg first-of-type:font-semibold"
              >
                {text}
              </p>
            ))}
            {pictures.map((url, position) => (
              <img key={position} src={url} alt="" loading="lazy" className="max-h-64 max-w-full" />
            ))}
          </article>
        ))}
      </div>
    </>
  );
}
