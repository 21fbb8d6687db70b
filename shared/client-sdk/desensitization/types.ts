import type {
  DesensitizationAdjustments,
  DesensitizationArtifactMode,
  DesensitizationIssue,
  DesensitizationRecognitionReview,
} from "./artifacts.ts";

export const recognitionCoverages = ["needs-review", "partial", "processed"] as const;

/** What a redacted copy reports about its processing. It holds nothing that was found. */
export interface DesensitizationSummary extends DesensitizationAdjustments {
  readonly artifactProtocolVersion: 1;
  readonly sourceFormat: string;
  readonly mediaType: string;
  readonly mode: DesensitizationArtifactMode;
  readonly warnings: readonly string[];
  readonly verificationScope?: "file-integrity";
  readonly recognitionCoverage?: (typeof recognitionCoverages)[number];
  readonly recognitionReview?: DesensitizationRecognitionReview;
  readonly sha256: string;
  readonly engineVersion: string;
  readonly policyVersion: number;
  readonly platformVersion: number;
  readonly tenantVersion: number;
  readonly personalVersion: number;
  readonly completedAt: string;
  readonly matchedCount?: number;
  readonly skippedCount?: number;
  readonly issues: readonly DesensitizationIssue[];
}

/** A file on its way off this computer, before or after preparation. */
export interface DesensitizationFile {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
  /** Identifies one chosen file across repeated sends. */
  readonly lineageId?: string;
  /** Only on redacted copies. */
  readonly desensitization?: DesensitizationSummary;
}

export const fileBatchPurposes = ["prepare", "upload"] as const;
export type FileBatchPurpose = (typeof fileBatchPurposes)[number];
export type FileOperationPurpose = FileBatchPurpose | "preview" | "send" | "submit";
