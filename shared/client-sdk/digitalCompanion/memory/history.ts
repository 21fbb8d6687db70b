import type { CompanionMemoryOperation } from "./requests.ts";
import { failureCode } from "../../errors/failures.ts";
import type { MemorySourceSyncState } from "../memoryResponses.ts";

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

/** The most urgent first. */
const PHASES = ["blocked", "learning", "scanning", "complete"] as const;

/** What is left to learn from in the cloud and on this computer, as one. */
export function combineCompanionMemorySourceSyncStates(
  server: MemorySourceSyncState,
  local: MemorySourceSyncState,
): MemorySourceSyncState {
  const sum = (
    field:
      | "processedSourceCount"
      | "totalSourceCount"
      | "pendingSourceCount"
      | "learnedFactCount"
      | "failedSourceCount"
      | "unsupportedSourceCount",
  ) => server[field] + local[field];
  const learningEnabled = server.learningEnabled && local.learningEnabled;
  const phase = PHASES.find((each) => each === server.phase || each === local.phase);
  return {
    version: `${server.version}/${local.version}`,
    memoryVersion: Math.max(server.memoryVersion, local.memoryVersion),
    learningEnabled,
    phase: (learningEnabled && phase) || "disabled",
    processedSourceCount: sum("processedSourceCount"),
    totalSourceCount: sum("totalSourceCount"),
    pendingSourceCount: sum("pendingSourceCount"),
    learnedFactCount: sum("learnedFactCount"),
    failedSourceCount: sum("failedSourceCount"),
    unsupportedSourceCount: sum("unsupportedSourceCount"),
    errorCode: server.errorCode || local.errorCode,
  };
}

/** Learning from a message that was sent long ago undoes nothing that the member has said since. */
export const pastMessageRequest = (
  sessionId: string,
  contentHash: string,
  {
    sourceSequence,
    text,
    at,
  }: { readonly sourceSequence: number; readonly text: string; readonly at: number },
): CompanionMemoryOperation<"learn-history"> => ({
  operation: "learn-history",
  sourceSessionId: `desktop-history:${sessionId}:${contentHash}`,
  turns: [{ sourceSequence, text, occurredAt: new Date(at).toISOString() }],
});
