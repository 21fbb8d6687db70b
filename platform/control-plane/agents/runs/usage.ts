import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { CallTokens } from "../../models/metering.ts";
import { appendEvent } from "../../events/eventLog.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import type { Worker } from "../store.ts";

/** The model calls that workers make as sub-agents. An execution keeps its own usage. */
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

export interface ConversationCall extends ModelSelection, CallTokens {
  readonly runId: string | undefined;
  readonly startedAt: number;
}

/** A private execution's own events reach only its requester, and a conversation's reach nobody. */
export const announceActivity = (plane: ControlPlane, worker: Worker): string =>
  appendEvent(plane, worker, {
    aggregateType: "agent",
    aggregateId: worker.id,
    aggregateVersion: worker.version,
    eventType: "AgentActivityChanged",
    payload: { workerId: worker.id, workerKind: worker.workerKind },
  });

export function recordConversationUsage(
  plane: ControlPlane,
  worker: Worker,
  { provider, model, inputTokens, outputTokens, runId, startedAt }: ConversationCall,
): void {
  const { sql } = plane;
  const [start, end] = [new Date(startedAt).toISOString(), new Date(plane.now()).toISOString()];
  const startsRun =
    runId !== undefined &&
    !sql.get`SELECT 1 FROM conversation_usage WHERE worker_id = ${worker.id} AND run_id = ${runId}`;
  sql.run`INSERT INTO conversation_usage
    (worker_id, used_at, provider, model, input_tokens, output_tokens, started_at, run_id, starts_run)
    VALUES (${worker.id}, ${end}, ${provider}, ${model}, ${inputTokens}, ${outputTokens},
      ${start}, ${runId ?? null}, ${Number(startsRun)})`;
  sql.run`UPDATE workers SET run_count = run_count + ${Number(startsRun)}, last_activity_at = ${end}
    WHERE id = ${worker.id}`;
  if (startsRun) announceActivity(plane, worker);
}

/** Sums of all that a worker has used in a time span. `keys` are built from `usedAt`, `modelProvider` and `model`. */
export const sumUsage = <Keys>(
  plane: ControlPlane,
  worker: Worker,
  keys: Readonly<Record<"select" | "groupBy", Fragment>>,
  from: string,
  to = "9999",
) =>
  allRows(
    plane,
    fragment`SELECT ${keys.select}, total(runs) AS runs, total(input) AS inputTokens, total(output) AS outputTokens FROM (
        SELECT record ->> 'createdAt' AS usedAt, record ->> 'modelProvider' AS modelProvider,
            ifnull(record ->> 'model', '') AS model, 1 AS runs,
            record ->> '$.usage.inputTokens' AS input, record ->> '$.usage.outputTokens' AS output
          FROM executions WHERE worker_id = ${worker.id}
        UNION ALL SELECT used_at, provider, model, starts_run, input_tokens, output_tokens
          FROM conversation_usage WHERE worker_id = ${worker.id})
      WHERE usedAt >= ${from} AND usedAt < ${to} GROUP BY ${keys.groupBy} ORDER BY 1`,
  ) as unknown as (Keys & CallTokens & { readonly runs: number })[];
