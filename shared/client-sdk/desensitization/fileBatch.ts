/*
 * Adapts a host's batch calls to the lifecycle of an upload, fixing workspace, purpose and context
 * once, so that later calls pass just counts, ids, files and failures.
 */
import type { FileBatchLifecycle } from "../files/uploadRecovery.ts";
import { desensitizationFileCanContinue } from "./errors.ts";
import { validateDesensitizationFiles } from "./files.ts";

type BatchPurpose = "prepare" | "upload";

export interface FileBatchController {
  readonly beginFileBatch?: (
    workspaceId: string,
    purpose: BatchPurpose,
    totalFiles: number,
    retryBatchId?: string,
    enabled?: boolean,
    contextId?: string,
  ) => Promise<string | undefined>;
  readonly finishFileBatch?: (workspaceId: string, batchId: string, completed: boolean) => Promise<unknown>;
}

/**
 * Null and values that aren't objects become `{}`, so they fail the check below with a redaction
 * code instead of a TypeError from destructuring. The size's range is left to
 * `validateDesensitizationFiles`.
 */
function describeFile(file: unknown): { name: string; size: number } {
  const { name, size } = (typeof file === "object" ? (file ?? {}) : {}) as { name?: unknown; size?: unknown };
  if (typeof name !== "string" || typeof size !== "number") throw new Error("DESENSITIZATION_FILE_INVALID");
  return { name, size };
}

export function desensitizationFileBatchLifecycle(
  { beginFileBatch, finishFileBatch }: FileBatchController,
  workspaceId: string,
  purpose: BatchPurpose,
  enabled?: boolean,
  contextId?: string,
): FileBatchLifecycle | undefined {
  // Both calls are required, since a batch begun without `finishFileBatch` could not be closed
  // from here.
  if (!beginFileBatch || !finishFileBatch) return undefined;
  return {
    begin: (totalFiles, retryBatchId) =>
      beginFileBatch(workspaceId, purpose, totalFiles, retryBatchId, enabled, contextId),
    finish: (batchId, completed) => finishFileBatch(workspaceId, batchId, completed),
    // One unacceptable file throws for the whole list, so a 0-byte file among ten refuses all ten.
    validate: (files) => validateDesensitizationFiles(files.map(describeFile)),
    // The host closes a batch of preparations with the first failure.
    canContinue: (failure) => purpose === "upload" && desensitizationFileCanContinue(failure),
  };
}
