import { failureCode } from "../../errors/failures.ts";

/** When a companion learns from past conversations, and how a failure to do so is kept. */

const WINDOW_HOURS = 12;

/** The present window of the two that open each day, at 8:00 and 20:00 of this computer's time. */
export function companionMemoryBatchWindow(now: Date): { readonly id: string; readonly nextAt: number } {
  const hour = now.getHours();
  // Before eight, yesterday's evening window is still the present one.
  const opened = hour >= 20 ? 20 : hour >= 8 ? 8 : -4;
  const at = (hours: number) => new Date(now).setHours(hours, 0, 0, 0);
  return { id: new Date(at(opened)).toISOString(), nextAt: at(opened + WINDOW_HOURS) };
}

/** Only codes are kept: a message might quote what the user said. */
export const companionMemorySourceErrorCode = (failure: unknown): string =>
  failureCode(failure) ?? "COMPANION_MEMORY_LEARNING_FAILED";
