/** Opens and closes the batch in which files are redacted alike. */
export interface FileBatchLifecycle {
  /** Returns nothing when redaction is off; the files then go without a batch. */
  begin(totalFiles: number, retryBatchId?: string): Promise<string | undefined>;
  finish(batchId: string, completed: boolean): Promise<unknown>;
  validate(files: readonly unknown[]): void;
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

/** Sends the files one at a time and stops at the first failure. Never rejects. */
export async function uploadFilesWithRecovery<Item, Result>(
  files: readonly Item[],
  upload: (file: Item, batchId: string | undefined) => Promise<Result>,
  batch?: FileBatchLifecycle,
  retryBatchId?: string,
): Promise<UploadOutcome<Item, Result>> {
  const uploaded: Result[] = [];
  let batchId: string | undefined;
  let current: Item | undefined;
  // What was sent stays sent: reporting a failed close would make the caller send it twice.
  const finish = async (completed: boolean) => {
    if (batchId !== undefined) await batch?.finish(batchId, completed).catch(() => undefined);
  };
  try {
    if (files.length > 0) batchId = await batch?.begin(files.length, retryBatchId);
    // The limits are those of redaction, so they apply only inside a batch.
    if (batchId !== undefined) batch?.validate(files);
    for (current of files) uploaded.push(await upload(current, batchId));
  } catch (error) {
    await finish(false);
    return {
      completed: false,
      uploaded,
      remainingFiles: files.slice(uploaded.length),
      error,
      failures: current === undefined ? [] : [{ file: current, error }],
      ...(batchId !== undefined && { retryBatchId: batchId }),
    };
  }
  await finish(true);
  return { completed: true, uploaded, remainingFiles: [] };
}
