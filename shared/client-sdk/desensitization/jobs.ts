import type {
  DesensitizationAdjustments,
  DesensitizationIssue,
  DesensitizationLocation,
} from "./artifacts.ts";
import type { FileOperationPurpose } from "./types.ts";

export const fileJobStages = [
  "checking",
  "syncing",
  "queued",
  "extract",
  "recognize",
  "generate",
  "verifying",
  "transferring",
  "completed",
  "failed",
  "cancelled",
  "skipped",
] as const;
export type FileJobStage = (typeof fileJobStages)[number];

const ENDED: ReadonlySet<FileJobStage> = new Set(["completed", "failed", "cancelled", "skipped"]);
export const hasEnded = ({ stage }: { readonly stage: FileJobStage }): boolean => ENDED.has(stage);

/** `fileIndex` is the file's position in its job, from 1. */
export interface FileJobFailure {
  readonly fileIndex: number;
  readonly errorCode: string;
}

export interface FileJobResult {
  /** The same for the same chosen file with the same outcome. */
  readonly id: string;
  readonly disposition: "processed" | "reused";
  readonly matchedCount?: number;
  readonly acknowledged?: boolean;
}

/** One sending of files, from its first check to the end of the whole request. */
export interface DesensitizationFileJob extends DesensitizationAdjustments {
  readonly id: string;
  readonly purpose: FileOperationPurpose;
  readonly stage: FileJobStage;
  readonly startedAt: number;
  readonly updatedAt: number;
  readonly totalFiles: number;
  readonly completedFiles: number;
  readonly uploadedFiles?: number;
  readonly usesOcr: boolean;
  readonly cancellable: boolean;
  readonly failedFiles?: number;
  readonly unprocessedFiles?: number;
  readonly failures?: readonly FileJobFailure[];
  readonly failureStage?: "transfer" | "processing";
  readonly errorCode?: string;
  /** The page has dismissed it. */
  readonly acknowledged?: true;
  /** Asks whether the files without findings may leave as they are. Answer once, with this token. */
  readonly originalConfirmation?: { readonly token: string; readonly count: number };
  readonly results?: readonly FileJobResult[];
  readonly completedImages?: number;
  readonly totalImages?: number;
  readonly completedPages?: number;
  readonly totalPages?: number;
  readonly matchedCount?: number;
  readonly skippedCount?: number;
  readonly artifactWarnings?: readonly string[];
  readonly issues?: readonly (DesensitizationIssue & { readonly fileIndex: number })[];
  readonly originalFiles?: number;
  readonly recognitionReview?: {
    readonly version: 1;
    readonly count: number;
    readonly samples: readonly (DesensitizationLocation & { readonly fileIndex: number })[];
  };
  readonly recognitionReviewIncomplete?: boolean;
  /** Whether `fileResults` still has something to show. */
  readonly resultsAvailable?: boolean;
}

/** How long the host waits for an answer about files without findings. */
export const ORIGINAL_CONFIRMATION_MS = 5 * 60_000;

/** Appended to a failure's message, where the page finds the files that failed. */
export const desensitizationFailureMarkers = (failures: readonly FileJobFailure[]): string =>
  failures.map(({ fileIndex, errorCode }) => `[desensitization-file:${fileIndex}:${errorCode}]`).join(" ");
