/*
 * Carries usage from before the ledger into it, from two places: the records of executions and the
 * table conversation_usage. Both are brought into one shape, priced by add and booked through
 * insertCall. It has to run exactly once, since nothing here recognises a call that is already in
 * the ledger, and the source table for conversations is dropped at the end.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { findConfiguration } from "../models/configurations.ts";
import { ownPrices } from "../models/prices.ts";
import { RULES_MODEL } from "../models/rulesChat.ts";
import type { ControlPlane } from "../module.ts";
import { insertCall } from "./ledger.ts";

interface EarlierCall {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly workerId: string;
  readonly runtimeId: string;
  readonly source: string;
  readonly provider: string;
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly startedAt: string;
  readonly endedAt: string;
}

/** At today's prices, as nobody noted the earlier ones. */
function add(plane: ControlPlane, call: EarlierCall): void {
  const { workspaceId, provider, model } = call;
  const configuration = findConfiguration(plane, { tenantId: "", workspaceId }, "CHAT", provider);
  // A call is dated by its end. The start serves for the duration alone, which is clamped to 0 if
  // the two stamps are out of order.
  const usedAt = Date.parse(call.endedAt);
  // Without a configuration the pricing is undefined, so that insertCall books the tokens as
  // unpriced instead of free.
  insertCall(plane, {
    workspace_id: workspaceId,
    actor_id: call.actorId,
    worker_id: call.workerId,
    project_id: "",
    runtime_id: call.runtimeId,
    source: call.source,
    provider,
    model,
    inputTokens: call.inputTokens,
    outputTokens: call.outputTokens,
    cacheReadTokens: 0,
    cacheWriteTokens: 0,
    pricing:
      model === RULES_MODEL ? { mode: "FREE" } : configuration && ownValue(ownPrices(configuration), model),
    usedAt,
    elapsedMillis: Math.max(0, usedAt - Date.parse(call.startedAt)),
  });
}

/** Until there was a ledger, executions reported their own tokens, and otherwise only sub-agents' calls counted. */
export function importEarlierUsage(plane: ControlPlane): void {
  const { sql } = plane;
  // Executions without usage drop out too, as a missing path gives NULL, and NULL > 0 does not
  // hold.
  for (const row of sql.iterate`SELECT record FROM executions WHERE record ->> '$.usage.modelCalls' > 0`) {
    const execution = JSON.parse(row["record"] as string) as ExecutionRecord;
    const { modelProvider: provider, model, usage, createdAt, lastActivityAt } = execution;
    if (!provider || !model) continue;
    // Named fields come after the spreads and therefore win. An execution without a start or an
    // end falls back to its creation or last activity.
    add(plane, {
      ...execution,
      ...usage,
      provider,
      model,
      actorId: execution.requesterId,
      source: "RUN",
      startedAt: execution.startedAt ?? createdAt,
      endedAt: execution.finishedAt ?? lastActivityAt,
    });
  }
  // Nobody noted who had asked.
  const conversations = sql.all`SELECT workspace_id AS workspaceId, '' AS actorId, worker_id AS workerId,
      '' AS runtimeId, 'WORKBENCH' AS source, provider, model, input_tokens AS inputTokens,
      output_tokens AS outputTokens, ifnull(started_at, used_at) AS startedAt, used_at AS endedAt
    FROM conversation_usage JOIN workers ON workers.id = worker_id`;
  // The aliases in the query must match the fields of EarlierCall, as the cast checks nothing.
  for (const call of conversations) add(plane, call as unknown as EarlierCall);
  sql.run`DROP TABLE conversation_usage`;
}
