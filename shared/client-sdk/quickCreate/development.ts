import { hasFields, isString, isUuid } from "../validation/values.ts";

/** Relative to the folder of the agent runtime's entry script. */
export const DEVELOPMENT_COMMAND_PATH = "worktree/development-workspace-command.js";
export const DEVELOPMENT_PACKAGE_NAME = "development-input.json";
/** What an agent has changed in it, for `git apply`. */
export const DEVELOPMENT_PATCH_NAME = "changes.patch";
/** Where it is unpacked, in the folder of whoever works on it. */
export const REPOSITORY_FOLDER = "repository";
export const DEVELOPMENT_CONTENT_SCOPE = "BASELINE_AND_WORKSPACE";

/** A snapshot of a local repository, stored as one of the item's files. */
export interface WorkDevelopmentInput {
  readonly repositoryRef: string;
  readonly baseCommit: string;
  readonly inputFileId: string;
}

export interface DevelopmentChange {
  readonly path: string;
  readonly kind: "ADDED" | "MODIFIED" | "DELETED";
}

export interface DevelopmentPreview {
  readonly schemaVersion: 1;
  readonly contentScope: typeof DEVELOPMENT_CONTENT_SCOPE;
  readonly repositoryRef: string;
  readonly baseCommit: string;
  /** A digest of all that the export would hold; the export fails once that has changed. */
  readonly revision: string;
  readonly fileCount: number;
  readonly totalBytes: number;
  /** Links and submodules, which are left out. */
  readonly skippedCount: number;
  /** Against the base commit. */
  readonly changes: readonly DevelopmentChange[];
}

export interface DevelopmentPreparation {
  readonly preparationId: string;
  readonly preview: DevelopmentPreview;
}

export const isCommitId = (value: unknown): value is string =>
  isString(value) && /^[a-f0-9]{40}(?:[a-f0-9]{24})?$/.test(value);

export function parseWorkDevelopmentInput(value: unknown): WorkDevelopmentInput {
  const isReference = (text: unknown) => isString(text) && text.length >= 1 && text.length <= 255;
  if (!hasFields(value, { repositoryRef: isReference, baseCommit: isCommitId, inputFileId: isUuid })) {
    throw new Error("WORK_DEVELOPMENT_INPUT_INVALID");
  }
  return { ...value } as unknown as WorkDevelopmentInput;
}
