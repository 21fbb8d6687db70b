/** What a redacted copy reports about its processing. */
export interface DesensitizationSummary {
  readonly warnings: readonly string[];
  readonly matchedCount?: number;
  readonly skippedCount?: number;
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
