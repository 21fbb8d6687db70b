/*
 * Waits for a started analysis run to reach a final state, while reporting an estimated progress.
 * Change events, a poll and the deadline all lead to the same `check`, which reads the run and
 * settles one shared promise. Whatever settles it, the timers and the subscription are released
 * before the caller goes on.
 */
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { ReportAnalysisProgress } from "@corvane/product-ui/workflowRecorder/analysisProgress.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

const ANALYSIS_FINAL_STATE_GRACE_MS = 5000;
const POLL_MS = 1500;
const ANALYSIS_WAIT_START_PERCENT = 55;
const ANALYSIS_WAIT_MAXIMUM_PERCENT = 88;
const ANALYSIS_WAIT_TIME_CONSTANT_MS = 75_000;

export const SUCCESS_STATES: ReadonlySet<string> = new Set(["completed", "completed_degraded"]);
const TERMINAL_STATES: ReadonlySet<string> = new Set([
  ...SUCCESS_STATES,
  "blocked",
  "budget_limited",
  "cancelled",
  "failed",
  "usage_limited",
  "waiting_input",
]);

/** Models report no progress, so it only approaches the end until the answer is there. */
export function estimateWorkflowRecorderAnalysisProgress(elapsedMs: number): number {
  // A negative, infinite or NaN time counts as zero and gives 55.
  const elapsed = Number.isFinite(elapsedMs) ? Math.max(0, elapsedMs) : 0;
  // After 75 seconds the share is 1 - 1/e, about 0.632. Of the range of 33 that is 20.8, cut to
  // 20, so the result is 75.
  const share = 1 - Math.exp(-elapsed / ANALYSIS_WAIT_TIME_CONSTANT_MS);
  const range = ANALYSIS_WAIT_MAXIMUM_PERCENT - ANALYSIS_WAIT_START_PERCENT;
  return ANALYSIS_WAIT_START_PERCENT + Math.floor(range * share);
}

/** Resolves with the run in its final state. */
export async function waitForAnalysis(
  workbench: Pick<DesktopBridgeApi["workbench"], "list" | "onChanged">,
  workspaceId: string,
  started: StoredWorkbenchSession,
  onProgress: ReportAnalysisProgress,
  allowedMs: number,
): Promise<StoredWorkbenchSession> {
  if (TERMINAL_STATES.has(started.state)) return started;
  const { promise, resolve, reject } = Promise.withResolvers<StoredWorkbenchSession>();
  const since = Date.now();
  let isChecking = false;
  let hasEnded = false;

  async function check(): Promise<void> {
    // One request runs at a time. A change that arrives during a check is dropped, and the next
    // poll makes up for it. After the end, no more progress is reported.
    if (isChecking || hasEnded) return;
    isChecking = true;
    const percent = estimateWorkflowRecorderAnalysisProgress(Date.now() - since);
    onProgress({ stage: "modelAnalyzing", percent });
    try {
      const run = (await workbench.list(workspaceId, started.id)).find(({ id }) => id === started.id);
      if (run && TERMINAL_STATES.has(run.state)) resolve(run);
    } catch {
      // The next check may succeed.
    } finally {
      isChecking = false;
    }
  }

  const unsubscribe = workbench.onChanged(({ sessionId }) => {
    if (sessionId === started.id) void check();
  });
  const poll = setInterval(() => void check(), POLL_MS);
  let grace: ReturnType<typeof setTimeout> | undefined;
  const timeout = setTimeout(() => {
    const fail = () => reject(new Error("WORKFLOW_RECORDER_ANALYSIS_TIMEOUT"));
    // Polling goes on during the grace period, so with 60 seconds allowed, a run that finishes at
    // 63 still counts. The rejection comes at 65.
    grace = setTimeout(fail, ANALYSIS_FINAL_STATE_GRACE_MS);
    void check();
  }, allowedMs);
  // The subscription stands before this first check, so no change falls between the two.
  void check();
  try {
    // Without `await`, the cleanup below would run at once and stop the polling.
    return await promise;
  } finally {
    hasEnded = true;
    clearInterval(poll);
    clearTimeout(timeout);
    clearTimeout(grace);
    unsubscribe();
  }
}
