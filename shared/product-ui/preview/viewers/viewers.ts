import { lazy, type ComponentType } from "react";
import type { ReadyResourcePreview } from "../types.ts";
import { MediaViewer } from "./MediaViewer.tsx";
import { TextViewer } from "./TextViewer.tsx";
import type { ViewerProps } from "./types.ts";

const office = (name: "MarkupViewer" | "OfficeViewer" | "SlidesViewer") =>
  lazy(async () => ({ default: (await import("./OfficeViewers.tsx"))[name] }));

const [OfficeViewer, SlidesViewer] = [office("OfficeViewer"), office("SlidesViewer")];
const PdfViewer = lazy(() => import("./PdfViewer.tsx"));

/** Web pages are the pane's own: they run in the guest view. */
const viewers: Partial<Record<ReadyResourcePreview["kind"], ComponentType<ViewerProps>>> = {
  AUDIO: MediaViewer,
  DOCUMENT: PdfViewer,
  HTML_SANDBOX: office("MarkupViewer"),
  IMAGE: MediaViewer,
  OFFICE: OfficeViewer,
  PDF: PdfViewer,
  SPREADSHEET: OfficeViewer,
  TEXT: TextViewer,
  VIDEO: MediaViewer,
};

/** Nothing for a file that only its own application can show. */
export function viewerFor({ kind, annotationSource }: ReadyResourcePreview, name: string) {
  return kind === "DOWNLOAD" && annotationSource && /\.pptx$/i.test(name) ? SlidesViewer : viewers[kind];
}
