import type { DesensitizationLocation } from "./artifacts.ts";

/** What was replaced where in a job's files. The host keeps it in memory for half an hour. */

export const resultSections = ["files", "replacements", "checks", "locations"] as const;
export const resultPageSizes = [1, 10, 20, 50, 100] as const;

export interface DesensitizationResultQuery {
  readonly section: (typeof resultSections)[number];
  /** Required but for "files". */
  readonly fileId?: string;
  /** Required for "locations". */
  readonly replacementId?: string;
  readonly page?: number;
  readonly pageSize?: (typeof resultPageSizes)[number];
}

export const checkReasons = ["recognition", "formula", "coverage", "metadata", "image", "layout"] as const;
export type ResultCheckReason = (typeof checkReasons)[number];

export interface ResultLocation extends DesensitizationLocation {
  readonly segment?: number;
  /** Fractions of the page or picture. */
  readonly bounds?: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
}

/** With the replacement that stands there. */
export type ShownLocation = ResultLocation & { readonly text?: string };

export interface ResultFileSummary {
  readonly id: string;
  readonly fileName: string;
  readonly state: "pending" | "original" | "failed" | "ready";
  readonly checkCount: number;
  /** Whether the list of replacements is complete. */
  readonly detailsComplete: boolean;
  readonly convertedToPdf: boolean;
  readonly matchedCount?: number;
  readonly errorCode?: string;
  readonly outputName?: string;
  readonly notices?: readonly Exclude<ResultCheckReason, "recognition">[];
}

export interface ResultReplacement {
  readonly id: string;
  readonly original: string;
  readonly replacement: string;
  readonly count: number;
}

export interface ResultCheck {
  readonly id: string;
  readonly reason: ResultCheckReason;
  readonly position: number;
  readonly location: ShownLocation;
  readonly original?: string;
  readonly replacement?: string;
}

/** Only the requested section's list is filled. */
export interface DesensitizationResultPage {
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
  readonly files: readonly ResultFileSummary[];
  readonly replacements: readonly ResultReplacement[];
  readonly checks: readonly ResultCheck[];
  readonly locations: readonly ShownLocation[];
}

export interface DesensitizationResultPreview {
  readonly kind: "PDF" | "IMAGE" | "TEXT";
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}
