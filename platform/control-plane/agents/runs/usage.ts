import type { TokenUsage } from "@corvane/client-sdk/agents/activity.ts";
import { appendEvent } from "../../events/eventLog.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { callsOf, type RecordedCall } from "../../usage/services.ts";
import { findWorker, type Worker } from "../store.ts";

/** The model calls that workers made as sub-agents, until the usage ledger took them over. */
export const CREATE_CONVERSATION_USAGE = `
  CREATE TABLE conversation_usage (
    worker_id TEXT NOT NULL,
    used_at TEXT NOT NULL,
    provider TEXT NOT NULL,
    model TEXT NOT NULL,
    input_tokens INTEGER NOT NULL,
    output_tokens INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX conversation_usage_of_worker ON conversation_usage (worker_id, used_at);
  CREATE TRIGGER conversation_usage_of_deleted_worker AFTER DELETE ON workers BEGIN
    DELETE FROM conversation_usage WHERE worker_id = OLD.id;
  END`;

/** All calls of one turn are one run. Clients from before that name none. */
export const ADD_CONVERSATION_RUNS = `
  ALTER TABLE conversation_usage ADD started_at TEXT;
  ALTER TABLE conversation_usage ADD run_id TEXT;
  ALTER TABLE conversation_usage ADD starts_run INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX conversation_usage_of_run ON conversation_usage (worker_id, run_id) WHERE run_id IS NOT NULL`;

/** One row a run, with what its model calls have cost. The usage ledger has the calls, and keeps them. */
export const CREATE_WORKER_RUNS = `
  CREATE TABLE worker_runs (
    worker_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    is_execution INTEGER NOT NULL,
    started_at TEXT NOT NULL,
    ended_at TEXT NOT NULL,
    model TEXT NOT NULL,
    cost REAL NOT NULL,
    PRIMARY KEY (worker_id, run_id)
  ) STRICT, WITHOUT ROWID;
  INSERT INTO worker_runs
    SELECT worker_id, run_id, 0, min(ifnull(started_at, used_at)), max(used_at), min(model), 0
      FROM conversation_usage WHERE run_id IS NOT NULL GROUP BY worker_id, run_id;
  DROP TRIGGER conversation_usage_of_deleted_worker;
  CREATE TRIGGER worker_runs_of_deleted_worker AFTER DELETE ON workers BEGIN
    DELETE FROM worker_runs WHERE worker_id = OLD.id;
  END`;

/** Its runs count there also when nothing else is left of them, as a conversation's do. */
export const KEEP_FORGOTTEN_RUNS = `
  CREATE TRIGGER worker_run_of_deleted_execution AFTER DELETE ON executions BEGIN
    UPDATE worker_runs SET is_execution = 0 WHERE worker_id = OLD.worker_id AND run_id = OLD.id;
  END`;

/** A private execution's own events reach only its requester, and a conversation's reach nobody. */
export const announceActivity = (plane: ControlPlane, worker: Worker): string =>
  appendEvent(plane, worker, {
    aggregateType: "agent",
    aggregateId: worker.id,
    aggregateVersion: worker.version,
    eventType: "AgentActivityChanged",
    payload: { workerId: worker.id, workerKind: worker.workerKind },
  });

/** Counts a conversation's run with its first call. */
export const observeCall =
  (plane: ControlPlane) =>
  (scope: WorkspaceScope, { workerId, runId, ...call }: RecordedCall): void => {
    const worker = findWorker(plane, scope, workerId);
    if (!worker) return;
    const { sql } = plane;
    const [start, end] = [new Date(call.startedAt).toISOString(), new Date(call.endedAt).toISOString()];
    const isNew =
      runId !== undefined &&
      !sql.get`SELECT 1 FROM worker_runs WHERE worker_id = ${workerId} AND run_id = ${runId}`;
    if (runId !== undefined) {
      sql.run`INSERT INTO worker_runs
        VALUES (${workerId}, ${runId}, ${Number(call.isExecution)}, ${start}, ${end}, ${call.model}, ${call.cost ?? 0})
        ON CONFLICT DO UPDATE SET ended_at = excluded.ended_at, cost = cost + excluded.cost`;
    }
    if (call.isExecution) return;
    sql.run`UPDATE workers SET run_count = run_count + ${Number(isNew)}, last_activity_at = ${end}
      WHERE id = ${workerId}`;
    if (isNew) announceActivity(plane, worker);
  };

/** Sums of all that a worker has used in a time span. `key` is built from `usedAt` and `model`. */
export const sumUsage = <Keys>(
  plane: ControlPlane,
  worker: Worker,
  key: Fragment,
  from: string,
  to: string,
) =>
  allRows(
    plane,
    fragment`SELECT ${key}, total(runs) AS runs, total(input) AS inputTokens, total(output) AS outputTokens FROM (
        SELECT record ->> 'createdAt' AS usedAt, ifnull(record ->> 'model', '') AS model, 1 AS runs,
            0 AS input, 0 AS output
          FROM executions WHERE worker_id = ${worker.id}
        UNION ALL SELECT started_at, model, 1, 0, 0
          FROM worker_runs WHERE worker_id = ${worker.id} AND NOT is_execution
        UNION ALL SELECT strftime('%Y-%m-%dT%H:%M:%fZ', used_at / 1000.0, 'unixepoch'), model, 0,
            input_tokens + cache_read_tokens + cache_write_tokens, output_tokens
          FROM ${callsOf("worker", worker.id, Date.parse(from), Date.parse(to))})
      WHERE usedAt >= ${from} AND usedAt < ${to} GROUP BY 1 ORDER BY 1`,
  ) as unknown as (Keys & TokenUsage)[];
