/** Opens and closes the batch in which files are redacted alike. */
export interface FileBatchLifecycle {
  /** Returns nothing when redaction is off; the files then go without a batch. */
  begin(totalFiles: number, retryBatchId?: string): Promise<string | undefined>;
  finish(batchId: string, completed: boolean): Promise<unknown>;
  validate(files: readonly unknown[]): void;
  /** Whether a failure concerns one file alone, so that the others can still be sent. */
  canContinue(failure: unknown): boolean;
}

export type UploadOutcome<Item, Result> = {
  readonly uploaded: readonly Result[];
  readonly remainingFiles: readonly Item[];
} & (
  | { readonly completed: true }
  | {
      readonly completed: false;
      readonly error: unknown;
      readonly failures: readonly { readonly file: Item; readonly error: unknown }[];
      /** Pass it back with `remainingFiles` to continue the batch. */
      readonly retryBatchId?: string;
    }
);

/**
 * Sends the files one at a time. A file that can't be redacted stays behind; any other failure stops the rest.
 * Never rejects.
 */
export async function uploadFilesWithRecovery<Item, Result>(
  files: readonly Item[],
  upload: (file: Item, batchId: string | undefined) => Promise<Result>,
  batch?: FileBatchLifecycle,
  retryBatchId?: string,
): Promise<UploadOutcome<Item, Result>> {
  const uploaded: Result[] = [];
  const remainingFiles = [...files];
  const failures: { readonly file: Item; readonly error: unknown }[] = [];
  let batchId: string | undefined;
  let stopped: { readonly error: unknown } | undefined;
  try {
    if (files.length > 0) batchId = await batch?.begin(files.length, retryBatchId);
    // The limits are those of redaction, so they apply only inside a batch.
    if (batchId !== undefined) batch?.validate(files);
    for (const file of files) {
      try {
        uploaded.push(await upload(file, batchId));
        remainingFiles.splice(remainingFiles.indexOf(file), 1);
      } catch (error) {
        failures.push({ file, error });
        if (batchId === undefined || !batch?.canContinue(error)) throw error;
      }
    }
  } catch (error) {
    stopped = { error };
  }
  const failed = stopped ?? failures[0];
  // What was sent stays sent: reporting a failed close would make the caller send it twice.
  if (batchId !== undefined) await batch?.finish(batchId, !failed).catch(() => undefined);
  if (!failed) return { completed: true, uploaded, remainingFiles: [] };
  // With nothing sent yet, there is nothing that the next batch would have to match.
  const isBegun = uploaded.length > 0 || retryBatchId !== undefined;
  return {
    completed: false,
    uploaded,
    remainingFiles,
    error: failed.error,
    failures,
    ...(batchId !== undefined && isBegun && { retryBatchId: batchId }),
  };
}
