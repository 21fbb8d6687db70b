/*
 * Limits an operation to a deadline and repeats it after transient failures. Attempts and the
 * pauses between them share one absolute deadline, so retrying never extends the window.
 */
import { isTransient } from "../errors.ts";
import type { ResolvedOptions } from "./options.ts";

export const drainTimeout = () => new Error("RUNTIME_REGISTRATION_DRAIN_TIMEOUT");

/**
 * Bounds an operation by the drain window, if there is one. An operation that loses is not cancelled,
 * so it must not change any state itself.
 */
export async function beforeDrainDeadline<Result>(
  { now, schedule, cancelScheduled }: ResolvedOptions,
  operation: () => Promise<Result>,
  deadline: number | undefined,
): Promise<Result> {
  if (deadline === undefined) return operation();
  const remaining = deadline - now();
  if (remaining <= 0) throw drainTimeout();
  const expired = Promise.withResolvers<never>();
  const timer = schedule(() => expired.reject(drainTimeout()), Math.max(1, remaining));
  try {
    const result = await Promise.race([operation(), expired.promise]);
    // A late timer can let a result win the race after the deadline; it still counts as a timeout.
    if (now() > deadline) throw drainTimeout();
    return result;
  } finally {
    cancelScheduled(timer);
  }
}

/** The base delay with ±25 % of jitter. */
function retryDelay({ retryDelaysMs, randomBytes }: ResolvedOptions, attempt: number): number {
  // Attempts beyond the list reuse its last delay; an empty list gives 100 ms.
  const base = retryDelaysMs[Math.min(attempt, retryDelaysMs.length - 1)] ?? 100;
  const [byte = 0] = randomBytes(1);
  // Byte 0 gives the factor 0.75 and byte 255 gives 1.25, so 1000 ms becomes 750 to 1250 ms.
  return Math.max(1, Math.round(base * (0.75 + (0.5 * byte) / 255)));
}

export async function retryTransient<Result>(
  options: ResolvedOptions,
  operation: () => Promise<Result>,
  retries: number,
  deadline?: number,
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await beforeDrainDeadline(options, operation, deadline);
    } catch (error) {
      // Attempts count from 0, so 2 retries allow three calls.
      if (attempt >= retries || !isTransient(error)) throw error;
      await beforeDrainDeadline(options, () => options.wait(retryDelay(options, attempt)), deadline);
    }
  }
}
