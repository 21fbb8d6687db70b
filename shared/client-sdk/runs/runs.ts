import type { FileRecord } from "../controlPlane/operations/files.ts";
import type { ExecutionMessage, ExecutionRecord } from "../executions/records.ts";

export const RUN_COMMANDS = ["pause", "resume"] as const;
export type RunCommand = (typeof RUN_COMMANDS)[number];

export const MAX_CANCEL_REASON_LENGTH = 2000;

/** Both newest first. A run is an execution that has not finished, and has its id. */
export interface RunsView {
  readonly runs: readonly ExecutionRecord[];
  /** The latest that have finished. */
  readonly executions: readonly ExecutionRecord[];
  /** Leads to earlier ones. */
  readonly nextCursor?: string | undefined;
}

export interface EarlierRuns {
  readonly items: readonly ExecutionRecord[];
  readonly nextCursor?: string;
}

export interface ExecutionDetail {
  readonly execution: ExecutionRecord;
  readonly messages: readonly ExecutionMessage[];
  readonly files: readonly FileRecord[];
}

/** The command that would change the run now. Only its requester may make an agent go on. */
export function availableRunCommand(run: ExecutionRecord, actorId: string): RunCommand | undefined {
  if (run.finishedAt !== undefined) return undefined;
  if (run.state === "PAUSED" || run.pauseRequested) return run.requesterId === actorId ? "resume" : undefined;
  return ["QUEUED", "LEASED", "RUNNING"].includes(run.state) ? "pause" : undefined;
}
