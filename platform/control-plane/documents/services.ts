import type { FilePreviewResponse } from "@corvane/client-sdk/files/previewGrant.ts";
import { serviceKey } from "../services.ts";
import type { Renditions } from "./renditions.ts";

/** What the viewer needs of a document, wherever it is stored. */
export interface ViewedDocument {
  /** One segment of a URL's path, by which a source finds it again. */
  readonly id: string;
  readonly fileName: string;
  readonly mediaType: string;
  readonly sha256: string;
  /** Whether a workbook is shown as it prints, rather than as its grid. */
  readonly isPrinted?: boolean;
  readonly read: () => Promise<Uint8Array>;
}

/** Finds a module's documents. It checks no access: the id comes from a URL that the viewer has signed. */
export const documentSources = serviceKey<(id: string) => ViewedDocument | undefined>("document sources");

/** Grants the viewer for a document that the caller may read. Nothing if it cannot be converted here. */
export const officePreviews =
  serviceKey<(document: ViewedDocument) => Promise<FilePreviewResponse | undefined>>("office previews");

/** Documents as pages or as a grid, for a domain with a viewer's address of its own. */
export const documentRenditions = serviceKey<Renditions>("document renditions");
