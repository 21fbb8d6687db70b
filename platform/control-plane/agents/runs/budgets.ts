import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { costOfTokens, parseModelPricingSettings } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { line } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { subscribeToEvents } from "../../events/eventLog.ts";
import { executionQueue } from "../../executions/services.ts";
import { listConfigurations } from "../../models/configurations.ts";
import type { ModelCallMeter } from "../../models/metering.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { requireInvokable } from "../access.ts";
import type { Member } from "../services.ts";
import { findWorker, type Worker } from "../store.ts";
import { recordConversationUsage, sumUsage } from "./usage.ts";

export const PRICE_CURRENCY = "USD";

interface ModelUsage {
  readonly modelProvider?: string | null | undefined;
  readonly model?: string | null | undefined;
  readonly inputTokens: number;
  readonly outputTokens: number;
}

/** At today's prices. */
function costOf(plane: ControlPlane, worker: Worker, usage: ModelUsage): number {
  const configuration = listConfigurations(plane, worker, "CHAT").find(
    ({ provider }) => provider === usage.modelProvider,
  );
  const prices = parseModelPricingSettings(configuration?.settings["modelPricing"] ?? "")[usage.model ?? ""];
  return costOfTokens(usage, prices);
}

/** Of the calendar month, in UTC. */
export function monthCost(plane: ControlPlane, worker: Worker): number {
  const month = new Date(plane.now()).toISOString().slice(0, 7);
  const byModel = fragment`modelProvider, model`;
  return sumUsage<ModelUsage>(plane, worker, { select: byModel, groupBy: byModel }, month).reduce(
    (sum, usage) => sum + costOf(plane, worker, usage),
    0,
  );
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

const usageContextSchema = z.lazy(() => {
  const run = { workerId: z.string(), runId: z.optional(line(64)) };
  return z.union([
    z.object({ ...run, squadId: z.string(), squadVersion: z.int() }),
    z.object({ ...run, rootWorkerId: z.string(), rootVersion: z.int() }),
    z.object(run),
  ]);
});

/** Only those who may run a worker can spend its budget. An edit of its team does not end a running turn. */
function runNamedBy(plane: ControlPlane, member: Member, usageContext: unknown) {
  const context = tryParse(usageContextSchema, usageContext);
  if (!context) return undefined;
  try {
    const invocation = "squadId" in context || "rootWorkerId" in context ? context : undefined;
    const worker = requireInvokable(plane, member, context.workerId, invocation);
    return { worker, runId: context.runId };
  } catch (failure) {
    if (failure instanceof ApiError) return undefined;
    throw failure;
  }
}

/** A sub-agent's model calls count against its month and among its runs, as its executions do. */
export const meterSubagents =
  (plane: ControlPlane) =>
  (member: Member, usageContext: unknown, model: ModelSelection): ModelCallMeter | undefined => {
    const run = runNamedBy(plane, member, usageContext);
    if (!run) return undefined;
    const { worker, runId } = run;
    requireMonthlyBudget(plane, worker);
    const startedAt = plane.now();
    return (tokens) =>
      plane.transaction(() =>
        recordConversationUsage(plane, worker, { ...model, ...tokens, runId, startedAt }),
      );
  };
