import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { parseModelPricingSettings } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { subscribeToEvents } from "../../events/eventLog.ts";
import { executionQueue } from "../../executions/services.ts";
import { listConfigurations } from "../../models/configurations.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { findWorker, type Worker } from "../store.ts";

export const PRICE_CURRENCY = "USD";

interface ModelUsage {
  readonly modelProvider?: string | null | undefined;
  readonly model?: string | null | undefined;
  readonly inputTokens: number;
  readonly outputTokens: number;
}

/** At today's prices. A model without a price costs nothing. */
function costOf(plane: ControlPlane, worker: Worker, usage: ModelUsage): number {
  const configuration = listConfigurations(plane, worker, "CHAT").find(
    ({ provider }) => provider === usage.modelProvider,
  );
  const prices = parseModelPricingSettings(configuration?.settings["modelPricing"] ?? "")[usage.model ?? ""];
  const { inputPerMillion = 0, outputPerMillion = 0 } = prices ?? {};
  return (usage.inputTokens * inputPerMillion + usage.outputTokens * outputPerMillion) / 1_000_000;
}

/** Of the calendar month, in UTC. */
export function monthCost(plane: ControlPlane, worker: Worker): number {
  const month = new Date(plane.now()).toISOString().slice(0, 7);
  const rows = plane.sql.all`SELECT record ->> 'modelProvider' AS modelProvider, record ->> 'model' AS model,
      total(record ->> '$.usage.inputTokens') AS inputTokens, total(record ->> '$.usage.outputTokens') AS outputTokens
    FROM executions WHERE worker_id = ${worker.id} AND record ->> 'createdAt' >= ${month} GROUP BY 1, 2`;
  return rows.reduce((sum, row) => sum + costOf(plane, worker, row as unknown as ModelUsage), 0);
}

export function requireMonthlyBudget(plane: ControlPlane, worker: Worker): void {
  const limit = worker.budget?.monthlyCostBudget ?? 0;
  if (limit > 0 && monthCost(plane, worker) >= limit) throw new ApiError(409, "AGENT_BUDGET_EXCEEDED");
}

function isOverBudget(plane: ControlPlane, worker: Worker, execution: ExecutionRecord): boolean {
  const limit = worker.budget?.perRunCostBudget ?? 0;
  return costOf(plane, worker, { ...execution, ...execution.usage }) > limit;
}

/** Cancels a run once its reports show that it has spent more than one run may. Returns what stops watching. */
export const watchRunBudgets = (plane: ControlPlane) =>
  subscribeToEvents(plane, ({ workspaceId, envelope: { aggregateType, aggregateId, tenantId, payload } }) => {
    if (aggregateType !== "execution" || workspaceId === undefined) return;
    const { workerId, state } = payload as { readonly workerId: string; readonly state: string };
    if (isTerminalExecutionState(state)) return;
    const worker = findWorker(plane, { tenantId, workspaceId }, workerId);
    if (!worker?.budget?.perRunCostBudget) return;
    const queue = plane.service(executionQueue);
    const execution = queue.find(aggregateId);
    if (execution && isOverBudget(plane, worker, execution))
      queue.cancel(aggregateId, "AGENT_BUDGET_EXCEEDED");
  });
