import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { CallTokens } from "../../models/metering.ts";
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

export function recordConversationUsage(
  { sql, now }: ControlPlane,
  worker: Worker,
  { provider, model }: ModelSelection,
  { inputTokens, outputTokens }: CallTokens,
): void {
  sql.run`INSERT INTO conversation_usage
    VALUES (${worker.id}, ${new Date(now()).toISOString()}, ${provider}, ${model}, ${inputTokens}, ${outputTokens})`;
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
        UNION ALL SELECT used_at, provider, model, 0, input_tokens, output_tokens
          FROM conversation_usage WHERE worker_id = ${worker.id})
      WHERE usedAt >= ${from} AND usedAt < ${to} GROUP BY ${keys.groupBy} ORDER BY 1`,
  ) as unknown as (Keys & CallTokens & { readonly runs: number })[];
