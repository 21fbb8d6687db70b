/**
 * Runs a step under a deadline that also aborts its signal. A call in flight goes on, and its late outcome
 * is dropped, so the step must look at the signal after each wait.
 */
export async function withUpdateDeadline<Result>(
  operation: (signal: AbortSignal) => Result | Promise<Result>,
  timeoutMs: number,
  failureCode: string,
  parent?: AbortSignal,
): Promise<Result> {
  parent?.throwIfAborted();
  const child = new AbortController();
  const interrupted = Promise.withResolvers<never>();
  function interrupt(reason: unknown): void {
    child.abort(reason);
    interrupted.reject(reason);
  }
  const onParentAbort = () => interrupt(parent?.reason);
  const timer = setTimeout(() => interrupt(new Error(failureCode)), timeoutMs);
  parent?.addEventListener("abort", onParentAbort, { once: true });

  async function run(): Promise<Result> {
    // Whoever is told of the step first may still call it off.
    await new Promise((resolve) => void setTimeout(resolve));
    child.signal.throwIfAborted();
    return operation(child.signal);
  }
  try {
    return await Promise.race([run(), interrupted.promise]);
  } finally {
    clearTimeout(timer);
    parent?.removeEventListener("abort", onParentAbort);
  }
}
