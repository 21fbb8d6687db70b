/** Whether the promise is fulfilled within this time. Waiting longer for it is up to others. */
export async function waitFor(promise: Promise<unknown>, milliseconds: number): Promise<boolean> {
  const timeOut = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => timeOut.resolve(false), milliseconds);
  try {
    return await Promise.race([promise.then(() => true), timeOut.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** Whether the operation ends within this time, successfully or not. Never rejects. */
export const waitForSettlement = (
  operation: Promise<unknown> | undefined,
  timeoutMs: number,
): Promise<boolean> =>
  waitFor(
    Promise.resolve(operation).catch(() => undefined),
    Math.max(timeoutMs, 0),
  );
