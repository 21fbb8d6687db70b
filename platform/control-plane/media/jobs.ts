/*
 * Runs provider work in the background and keeps each job as JSON in the `media_jobs` table.
 * `startJob` stores a running job and returns it at once; when the work settles, its outcome is
 * written to the same row. The shared `runningJobs` map holds an abort controller for each job
 * under way in this process: `cancelJob` stops the work with it, and `getJob` tells by a missing
 * entry that a job was interrupted.
 */
import { awakeTimeout } from "@corvane/client-sdk/async/sleep.ts";
import type { MediaJob } from "@corvane/client-sdk/controlPlane/operations/media.ts";
import { freezeSignal, WORKSPACE_FROZEN } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** Work at a provider that outlasts a request. Only whoever started a job sees it. */

export type JobKind = "SPEECH_FILE" | "MEDIA_GENERATION";

export interface StoredJob extends MediaJob {
  /** The recording, or the generated file. */
  readonly fileId?: string;
  readonly text?: string;
  readonly mediaType?: string;
  readonly length?: number;
}

/** A video may wait long in its provider's queue. */
const JOB_TIMEOUT_MS = 30 * 60_000;
/**
 * Thirty days from `started_at`, whatever has become of the job.
 */
const RETENTION_MS = 30 * 24 * 60 * 60_000;

export const jobsMigration = `
  CREATE TABLE media_jobs (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    kind TEXT NOT NULL,
    started_at INTEGER NOT NULL,
    job TEXT NOT NULL
  ) STRICT`;

/**
 * Kept in memory only: after a restart it is empty, though rows may still say RUNNING.
 */
export const runningJobs = serviceKey<Map<string, AbortController>>("running media jobs");

function storeJob(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  kind: JobKind,
  job: StoredJob,
): StoredJob {
  // A retry or a cancellation replaces the row under the same id and sets `started_at` anew, so
  // its retention starts over.
  plane.sql.run`INSERT OR REPLACE INTO media_jobs (id, workspace_id, actor_id, kind, started_at, job)
    VALUES (${job.id}, ${workspaceId}, ${actorId}, ${kind}, ${plane.now()}, ${JSON.stringify(job)})`;
  return job;
}

export function getJob(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  kind: JobKind,
  id: string,
): StoredJob {
  const row = plane.sql.get`SELECT job FROM media_jobs
    WHERE id = ${id} AND workspace_id = ${workspaceId} AND actor_id = ${actorId} AND kind = ${kind}`;
  // A job of somebody else, of another workspace or of another kind looks just like one that
  // doesn't exist.
  if (!row) throw new ApiError(404, `${kind}_JOB_NOT_FOUND`);
  const job = JSON.parse(row["job"] as string) as StoredJob;
  // The failure is only reported, not written back. A SPEECH_FILE row left RUNNING by a stopped
  // process reads as FAILED with SPEECH_FILE_INTERRUPTED, which also lets it be retried.
  const wasInterrupted = job.status === "RUNNING" && !plane.service(runningJobs).has(id);
  return wasInterrupted ? { ...job, status: "FAILED", errorCode: `${kind}_INTERRUPTED` } : job;
}

export function startJob(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  kind: JobKind,
  job: Omit<StoredJob, "status">,
  work: (signal: AbortSignal) => Promise<Partial<StoredJob>>,
): StoredJob {
  const running = plane.service(runningJobs);
  const controller = new AbortController();
  // Stored before the work begins, because `finish` only updates an existing row.
  const started = storeJob(plane, caller, kind, { ...job, status: "RUNNING" });
  running.set(job.id, controller);
  // Looks at the job's own controller, not at the combined signal: a freeze or a timeout must
  // still be stored as a failure. A cancelled job may meanwhile have been retried under its id,
  // and a late result of the old run must not touch the new run's row or controller.
  const finish = (outcome: Partial<StoredJob>) => {
    // Cancelled, or the control plane is stopping.
    if (controller.signal.aborted) return;
    running.delete(job.id);
    plane.sql.run`UPDATE media_jobs SET job = ${JSON.stringify({ ...job, ...outcome })} WHERE id = ${job.id}`;
  };
  // Asked first when the work fails, since an abort may surface as any kind of error.
  const freeze = freezeSignal(plane, caller.workspaceId);
  work(AbortSignal.any([controller.signal, freeze, awakeTimeout(JOB_TIMEOUT_MS)]))
    .then(
      (result) => finish({ ...result, status: "SUCCEEDED" }),
      (failure: unknown) =>
        finish({
          status: "FAILED",
          errorCode: freeze.aborted
            ? WORKSPACE_FROZEN
            : failure instanceof ApiError
              ? failure.message
              : `${kind}_FAILED`,
        }),
    )
    .catch((failure: unknown) =>
      console.error("[control-plane] A media job's result was not stored.", failure),
    );
  return started;
}

export function cancelJob(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  kind: JobKind,
  id: string,
): StoredJob {
  const job = getJob(plane, caller, kind, id);
  if (job.status !== "RUNNING") return job;
  const running = plane.service(runningJobs);
  // The abort also silences `finish`, so a result that comes in late can't overwrite the CANCELLED
  // row stored below.
  running.get(id)?.abort();
  running.delete(id);
  return storeJob(plane, caller, kind, { ...job, status: "CANCELLED", errorCode: `${kind}_CANCELLED` });
}

/** Returns the generated files that went with the expired jobs. */
export const pruneJobs = ({ sql, now }: ControlPlane): string[] =>
  sql.all`DELETE FROM media_jobs WHERE started_at < ${now() - RETENTION_MS} RETURNING kind, job ->> 'fileId' AS fileId`
    .filter(({ kind, fileId }) => kind === "MEDIA_GENERATION" && fileId !== null)
    .map(({ fileId }) => fileId as string);
