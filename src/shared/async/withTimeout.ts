/** Fails with `code` when the operation takes longer. The operation goes on, and its outcome is dropped. */
export async function withTimeout<Result>(
  operation: Promise<Result>,
  timeoutMs: number,
  code: string,
): Promise<Result> {
  const timeout = Promise.withResolvers<never>();
  const timer = setTimeout(() => timeout.reject(new Error(code)), timeoutMs);
  try {
    return await Promise.race([operation, timeout.promise]);
  } finally {
    clearTimeout(timer);
  }
}
