/** Windows refuses to replace a file that a scanner or indexer is just reading, at times for a second and more. */
export const SHARING_RETRY_DELAYS_MS: readonly number[] =
  process.platform === "win32" ? [20, 50, 100, 200, 500, 1000] : [];

const SHARING_FAILURES = new Set(["EPERM", "EACCES", "EBUSY"]);

export const isTransientWindowsRenameError = (failure: unknown): boolean =>
  SHARING_FAILURES.has((failure as NodeJS.ErrnoException).code ?? "");
