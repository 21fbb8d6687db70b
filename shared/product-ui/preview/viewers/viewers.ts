/*
 * Chooses the component that shows a file, mostly by the kind of its preview. PDF and office
 * viewers sit behind dynamic imports, while those for text and media are imported directly.
 */
import { createElement, type ComponentType } from "react";
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import type { ReadyResourcePreview } from "../types.ts";
import { MediaViewer } from "./MediaViewer.tsx";
import { TextViewer } from "./TextViewer.tsx";
import type { ViewerProps } from "./types.ts";

const office = (name: "MarkupViewer" | "OfficeViewer" | "SlidesViewer") =>
  lazyScreen(async () => (await import("./OfficeViewers.tsx"))[name], createElement(LoadingState));

/**
 * Created once, outside rendering: a component made anew at each render would be another type to
 * React and lose its state.
 */
const [OfficeViewer, SlidesViewer] = [office("OfficeViewer"), office("SlidesViewer")];
export const PdfViewer = lazyScreen(
  async () => (await import("./PdfViewer.tsx")).PdfViewer,
  createElement(LoadingState),
);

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
  // `SlidesViewer` reads the file itself, so it needs the source. Other downloads have no entry in
  // the table and give undefined.
  return kind === "DOWNLOAD" && annotationSource && documentExtension(name) === ".pptx"
    ? SlidesViewer
    : viewers[kind];
}
