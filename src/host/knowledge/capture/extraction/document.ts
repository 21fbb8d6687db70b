import type { CaptureWarning, WebCaptureMetadata } from "@corvane/client-sdk/knowledge/capture.ts";

/** A page's readable content, as an extraction gives it and the document writer takes it. */

export interface InlineRun {
  readonly text: string;
  readonly bold?: true;
  readonly italic?: true;
  readonly code?: true;
  /** Absolute, http or https, without credentials. */
  readonly href?: string;
}

export interface TableCell {
  readonly header: boolean;
  readonly rowSpan: number;
  readonly colSpan: number;
  readonly blocks: readonly ContentBlock[];
}

export interface TableRow {
  readonly cells: readonly TableCell[];
}

export type ContentBlock =
  | { readonly type: "heading"; readonly level: number; readonly content: readonly InlineRun[] }
  | { readonly type: "paragraph"; readonly content: readonly InlineRun[] }
  | { readonly type: "code"; readonly text: string; readonly language?: string }
  | { readonly type: "table"; readonly rows: readonly TableRow[] }
  | {
      readonly type: "list";
      readonly ordered: boolean;
      readonly start: number;
      readonly items: readonly (readonly ContentBlock[])[];
    }
  | { readonly type: "quote"; readonly blocks: readonly ContentBlock[] }
  | { readonly type: "image"; readonly assetId: string; readonly alt: string };

export interface ImageAsset {
  readonly id: string;
  readonly url: string;
}

export interface ExtractedDocument {
  readonly schemaVersion: "1";
  readonly metadata: Omit<WebCaptureMetadata, "capturedAt" | "contentDigest">;
  readonly blocks: readonly ContentBlock[];
  readonly assets: readonly ImageAsset[];
  /** Absent when the page has no readable content. */
  readonly text?: string;
  readonly pageType: "ARTICLE" | "DOCUMENTATION" | "LISTING" | "UNKNOWN";
  readonly quality: "ACCEPT" | "REVIEW_REQUIRED" | "REJECT";
  readonly warnings: readonly CaptureWarning[];
  /** Whether the page shows its content only through scripts. */
  readonly needsBrowser: boolean;
}
