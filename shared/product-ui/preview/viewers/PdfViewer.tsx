/*
 * Shows a PDF as a column of pages that can be zoomed, copied from and opened at a cited passage.
 * `PdfViewer` loads the document and renders a `PdfPage` for each page, which draws a canvas while
 * near the screen and lays selectable text over it. The module-level sets `unawaited` and
 * `writing` link the pages to the copy handler: selecting unwritten pages starts their text, and a
 * copy waits for it. Zooming merely changes the column's width, which the pages notice through
 * their ResizeObserver.
 */
import { locatePdfEvidencePage, type AttachmentEvidenceTarget } from "@corvane/client-sdk/files/evidence.ts";
import ZoomIn from "lucide-react/icons/zoom-in";
import ZoomOut from "lucide-react/icons/zoom-out";
import { getDocument, GlobalWorkerOptions, TextLayer, type PDFDocumentProxy } from "pdfjs-dist";
// oxlint-disable-next-line import/default -- the bundler turns it into a URL
import workerUrl from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { useCallback, useEffect, useRef, useState } from "react";
import { pageFilePath } from "../../components/assetPath.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useRefOncePer } from "../../data/useOncePer.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { installWheelZoom } from "../documents/wheelZoom.ts";
import { NoPreview } from "./NoPreview.tsx";
import { PdfComments } from "./PdfComments.tsx";
import { PreviewLoading } from "./PreviewLoading.tsx";
import type { ViewerProps } from "./types.ts";

// Set on import, so that it is in place before the first `getDocument` call.
GlobalWorkerOptions.workerSrc = workerUrl;

const ZOOM_STEP = 0.25;
const MIN_ZOOM = 0.5;
const MAX_ZOOM = 3;
/** In a wide window, a page as wide as the window would show a few lines. */
const MAX_FITTED_WIDTH = 960;
const MAX_CANVAS_PIXELS = 16_000_000;
const EVIDENCE_MARGIN = 80;
/**
 * Gives a sheet its height until `drawPage` knows the real proportions. Without it, empty sheets
 * would collapse and far too many would count as near the screen.
 */
const A4_RATIO = 210 / 297;

/**
 * Also catches button steps that overshoot after a wheel zoom: from 0.6, zooming out gives 0.35,
 * which becomes 0.5.
 */
const limitZoom = (zoom: number) => Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom));

async function drawPage(
  pdf: PDFDocumentProxy,
  number: number,
  sheet: HTMLElement,
  signal: AbortSignal,
): Promise<void> {
  const page = await pdf.getPage(number);
  // The width may have changed while the page was loading. Throwing here leaves the sheet
  // untouched and keeps the caller from going on to write the text.
  signal.throwIfAborted();
  const { width, height } = page.getViewport({ scale: 1 });
  // This can change the sheet's height, upon which the ResizeObserver starts the drawing anew. The
  // second run sets the same ratio and so isn't interrupted again.
  sheet.style.aspectRatio = String(width / height);
  // The first term fits the page to the sheet in device pixels, the second limits the canvas area.
  // A page of 500 by 800 has 400,000 square units, so its scale stops at √40, about 6.3.
  const scale = Math.min(
    (sheet.clientWidth / width) * devicePixelRatio,
    Math.sqrt(MAX_CANVAS_PIXELS / (width * height)),
  );
  const viewport = page.getViewport({ scale });
  const canvas = Object.assign(document.createElement("canvas"), {
    width: viewport.width,
    height: viewport.height,
    className: "absolute size-full",
  });
  const rendering = page.render({ canvas, viewport });
  signal.addEventListener("abort", () => rendering.cancel());
  await rendering.promise;
  // The text is sized in CSS pixels, so `devicePixelRatio` is left out: a 900px sheet for a page
  // 600 wide gives 1.5.
  sheet.style.setProperty("--total-scale-factor", String(sheet.clientWidth / width));
  // The old canvas goes only once the new one is finished, so a page doesn't turn blank during a
  // zoom.
  sheet.querySelector("canvas")?.remove();
  sheet.prepend(canvas);
}

/**
 * Written at scale 1, once per page: `--total-scale-factor` carries the size, so a zoom needs no
 * new text.
 */
async function writePage(pdf: PDFDocumentProxy, number: number, container: HTMLElement): Promise<void> {
  const page = await pdf.getPage(number);
  await new TextLayer({
    container,
    viewport: page.getViewport({ scale: 1 }),
    textContentSource: page.streamTextContent(),
  }).render();
}

/** Of pages that have just been selected. */
const writing = new Set<Promise<void>>();

/** Has a page write its text if it has been selected, of which the browser tells some time later. */
const unawaited = new Set<() => void>();

/** Whoever copies at once gets these, too. */
function copyWhenWritten(event: ClipboardEvent): void {
  // The `selectionchange` event may still be due when the copy comes, so the pages are asked
  // directly. A page that is selected removes itself from the set, which is allowed during the
  // loop.
  for (const select of unawaited) select();
  if (writing.size === 0) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const awaited = [...writing];
  // A page that can't be read holds up one copy at most.
  writing.clear();
  // Promises from `write` don't reject, so one unreadable page can't prevent the copy. The new
  // copy event passes through this handler again, finds `writing` empty and is left to the
  // browser.
  void Promise.all(awaited).then(() => document.execCommand("copy"));
}

/**
 * Drawn only while it is near the screen, and again when its width changes. Its text stays, and is also there once it
 * is selected from page to page: what is out of sight would be missing when it is copied.
 */
function PdfPage({ pdf, number }: { readonly pdf: PDFDocumentProxy; readonly number: number }) {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const sheet = ref.current;
    if (!sheet) return;
    const text = Object.assign(document.createElement("div"), { className: "cvn-pdf-text" });
    sheet.append(text);
    let written: Promise<void> | undefined;
    let isWritten = false;
    // Drawing and selecting share one promise, so the text isn't written twice. A failure also
    // resolves and isn't retried, but `isWritten` then stays false.
    const write = () =>
      (written ??= writePage(pdf, number, text).then(
        () => void (isWritten = true),
        () => undefined,
      ));
    const onSelect = () => {
      const selection = isWritten ? null : getSelection();
      // Leaves when there is no selection or an empty one. `true` lets a page count that is just
      // partly selected, as the first and last usually are.
      if (selection?.isCollapsed !== false || !selection.containsNode(sheet, true)) return;
      unawaited.delete(onSelect);
      const awaited = write();
      writing.add(awaited);
      void awaited.then(() => writing.delete(awaited));
    };
    unawaited.add(onSelect);
    document.addEventListener("selectionchange", onSelect);
    let drawing: AbortController | undefined;
    // An observer also reports once when it starts, which is what draws the page at first. Later
    // reports cancel the drawing in progress before starting another.
    const resizes = new ResizeObserver(() => {
      drawing?.abort();
      drawing = new AbortController();
      drawPage(pdf, number, sheet, drawing.signal)
        .then(write)
        .catch(() => undefined);
    });
    const clear = () => {
      resizes.disconnect();
      drawing?.abort();
      sheet.querySelector("canvas")?.remove();
    };
    // Several changes can be reported at once, of which the last is the current state. The margin
    // makes pages within one pane height count as near.
    const visibility = new IntersectionObserver(
      (entries) => (entries.at(-1)?.isIntersecting ? resizes.observe(sheet) : clear()),
      {
        root: sheet.closest("[data-slot=pdf-pages]"),
        rootMargin: "100%",
      },
    );
    visibility.observe(sheet);
    return () => {
      unawaited.delete(onSelect);
      document.removeEventListener("selectionchange", onSelect);
      visibility.disconnect();
      clear();
      text.remove();
      // Otherwise a later copy could wait for a page that is gone.
      if (written) writing.delete(written);
    };
  }, [pdf, number]);
  return (
    <div data-page={number} className="relative">
      <div ref={ref} className="relative bg-on-accent shadow-raised" style={{ aspectRatio: A4_RATIO }} />
    </div>
  );
}

async function showEvidence(pdf: PDFDocumentProxy, target: AttachmentEvidenceTarget, pages: HTMLElement) {
  const { pageNumber, y } = await locatePdfEvidencePage(pdf, target);
  const { height } = (await pdf.getPage(pageNumber)).getViewport({ scale: 1 });
  // Relies on the column having the pages as its only children, in order.
  const page = pages.children[pageNumber - 1];
  // Brings the top of the page to the top of the pane, from where the next step measures. With `y`
  // 600 on a page 800 high that is shown at 1200px, it scrolls down by 1200 × 0.25 − 80 = 220px.
  page?.scrollIntoView();
  // A PDF counts from the foot of the page.
  if (page && y !== undefined)
    pages.parentElement?.scrollBy(0, page.clientHeight * (1 - y / height) - EVIDENCE_MARGIN);
}

export function PdfViewer({ file, evidence, preview: { content } }: ViewerProps) {
  const [t, format] = [useTranslate(), useFormat()];
  // Undefined while loading; without `pdf` when that failed.
  const [loaded, setLoaded] = useState<{ readonly pdf?: PDFDocumentProxy }>();
  const [zoom, setZoom] = useState(1);
  // Keeps its identity, since React calls a changed ref callback anew. The updater form lets quick
  // wheel steps build on each other.
  const zoomByWheel = useCallback(
    (pages: HTMLElement | null) =>
      installWheelZoom(pages, (factor) => setZoom((current) => limitZoom(current * factor))),
    [setZoom],
  );
  useEffect(() => {
    let active = true;
    const loading = (async () =>
      getDocument({
        ...(typeof content === "string" ? { url: content } : { data: await content.arrayBuffer() }),
        cMapUrl: pageFilePath("pdf/cmaps/"),
        standardFontDataUrl: pageFilePath("pdf/standard_fonts/"),
        wasmUrl: pageFilePath("pdf/wasm/"),
        // A damaged file is no fault of the application's.
        verbosity: 0,
      }))();
    loading
      .then((task) => task.promise)
      .then(
        (pdf) => active && setLoaded({ pdf }),
        () => active && setLoaded({}),
      );
    // The task is destroyed even if it is still being created, as the cleanup waits for `loading`.
    return () => {
      active = false;
      loading.then((task) => task.destroy()).catch(() => undefined);
    };
  }, [content]);
  useEffect(() => {
    // The capture phase lets it act before copy handlers further down the tree.
    document.addEventListener("copy", copyWhenWritten, true);
    return () => document.removeEventListener("copy", copyWhenWritten, true);
  }, []);
  const revealEvidence = useRefOncePer(
    evidence,
    useCallback(
      (pages: HTMLElement) => {
        if (evidence && loaded?.pdf) showEvidence(loaded.pdf, evidence, pages).catch(() => undefined);
      },
      [evidence, loaded],
    ),
  );

  if (!loaded) return <PreviewLoading />;
  const { pdf } = loaded;
  if (!pdf) return <NoPreview file={file} />;
  return (
    <>
      <div className="flex h-9 shrink-0 items-center gap-1 border-b border-line pr-2 pl-4 text-sm text-muted">
        <span className="mr-auto">{t("desktop.workbench.preview.pageCount", { count: pdf.numPages })}</span>
        <IconButton
          size="compact"
          icon={ZoomOut}
          label={t("desktop.workbench.preview.zoomOut")}
          disabled={zoom <= MIN_ZOOM}
          onClick={() => setZoom(limitZoom(zoom - ZOOM_STEP))}
        />
        <span className="w-10 text-center tabular-nums">{format.percent(zoom)}</span>
        <IconButton
          size="compact"
          icon={ZoomIn}
          label={t("desktop.workbench.preview.zoomIn")}
          disabled={zoom >= MAX_ZOOM}
          onClick={() => setZoom(limitZoom(zoom + ZOOM_STEP))}
        />
      </div>
      <PdfComments pdf={pdf} />
      <div
        ref={zoomByWheel}
        data-slot="pdf-pages"
        tabIndex={0}
        className="min-h-0 grow overflow-auto bg-canvas -outline-offset-2 [scrollbar-gutter:stable]"
      >
        <div
          ref={revealEvidence}
          className="mx-auto grid gap-3 p-3"
          style={{ width: `calc(${zoom} * min(100%, ${MAX_FITTED_WIDTH}px))` }}
        >
          {Array.from({ length: pdf.numPages }, (_, index) => (
            <PdfPage key={index} pdf={pdf} number={index + 1} />
          ))}
        </div>
        {/* Where a selection of everything ends: within the last page, it would end before that page's text. */}
        <div className="h-px" />
      </div>
    </>
  );
}
