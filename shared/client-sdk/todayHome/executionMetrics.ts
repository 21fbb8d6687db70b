/**
 * Condenses a measured run into a summary of its counts, times and failures, in which the sources
 * appear only as a number. Optional fields may be absent from a run.
 */
interface MeasuredRun {
  readonly startedAt: string;
  readonly queueMs: number;
  readonly attempts: number;
  readonly modelRequests: number;
  readonly searchRounds: number;
  readonly repairs: number;
  readonly sources: readonly unknown[];
  readonly retrievalRequests?: number;
  readonly failedSteps?: number;
  readonly taskFailures?: number;
  readonly skippedTopics?: unknown;
  readonly limits: unknown;
  readonly failure?: unknown;
  readonly firstFailure?: unknown;
}

/**
 * Missing counts become 0, while absent skipped topics or failures leave their key out. An
 * unreadable start gives NaN, which `|| 0` turns into 0, and a start later than `now` is held at 0
 * too.
 */
export const summarizeExecutionMetrics = (run: MeasuredRun, now = Date.now()) => ({
  startedAt: run.startedAt,
  queueMs: run.queueMs,
  attempts: run.attempts,
  modelRequests: run.modelRequests,
  searchRounds: run.searchRounds,
  repairs: run.repairs,
  acceptedSources: run.sources.length,
  retrievalRequests: run.retrievalRequests ?? 0,
  failedSteps: run.failedSteps ?? 0,
  taskFailures: run.taskFailures ?? 0,
  ...(run.skippedTopics !== undefined && { skippedTopics: run.skippedTopics }),
  elapsedMs: Math.max(0, now - Date.parse(run.startedAt) || 0),
  limits: run.limits,
  ...(Boolean(run.failure) && { failure: run.failure }),
  ...(Boolean(run.firstFailure) && { firstFailure: run.firstFailure }),
});
