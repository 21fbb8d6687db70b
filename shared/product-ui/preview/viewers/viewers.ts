import { lazy, type ComponentType } from "react";
import type { ReadyResourcePreview } from "../types.ts";
import { MediaViewer } from "./MediaViewer.tsx";
import { MarkupViewer, TextViewer } from "./TextViewer.tsx";
import type { ViewerProps } from "./types.ts";

/**
 * The viewer of each kind of preview. A kind without one, such as "OFFICE", "SPREADSHEET" and "DOCUMENT",
 * offers to open the file with its application. Web pages are the pane's own: they run in the guest view.
 */
export const viewers: Partial<Record<ReadyResourcePreview["kind"], ComponentType<ViewerProps>>> = {
  AUDIO: MediaViewer,
  HTML_SANDBOX: MarkupViewer,
  IMAGE: MediaViewer,
  PDF: lazy(() => import("./PdfViewer.tsx")),
  TEXT: TextViewer,
  VIDEO: MediaViewer,
};
