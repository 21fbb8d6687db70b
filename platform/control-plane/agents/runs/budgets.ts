import type { WorkerStatistics } from "@corvane/client-sdk/agents/activity.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { line } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { ApiError, type ControlPlane } from "../../module.ts";
import { allRows, fragment } from "../../storage/fragments.ts";
import { callsOf, type WorkerRun } from "../../usage/services.ts";
import { requireInvokable } from "../access.ts";
import type { Member } from "../services.ts";
import type { Worker } from "../store.ts";

/** Of the calendar month, in UTC. What has no price is missing in the cost. */
export function monthUsage(plane: ControlPlane, { id }: Worker) {
  const today = new Date(plane.now());
  const calls = callsOf("worker", id, Date.UTC(today.getUTCFullYear(), today.getUTCMonth()));
  const [sums] = allRows(
    plane,
    fragment`SELECT total(cost) AS monthCost, total(unpriced_tokens) AS monthUnpricedTokens FROM ${calls}`,
  );
  return sums as unknown as Pick<WorkerStatistics, "monthCost" | "monthUnpricedTokens">;
}

export function requireMonthlyBudget(plane: ControlPlane, worker: Worker): void {
  const limit = worker.budget?.monthlyCostBudget ?? 0;
  if (limit > 0 && monthUsage(plane, worker).monthCost >= limit)
    throw new ApiError(409, "AGENT_BUDGET_EXCEEDED");
}

/** In a conversation, one turn is a run. */
export function isRunSpent({ sql }: ControlPlane, { id, budget }: Worker, runId: string): boolean {
  const limit = budget?.perRunCostBudget ?? 0;
  const run = sql.get`SELECT cost FROM worker_runs WHERE worker_id = ${id} AND run_id = ${runId}`;
  return limit > 0 && Number(run?.["cost"] ?? 0) > limit;
}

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
  // As for every call of a session's own agent.
  if (usageContext === undefined) return undefined;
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
export const workerOfCall =
  (plane: ControlPlane) =>
  (member: Member, usageContext: unknown): WorkerRun | undefined => {
    const run = runNamedBy(plane, member, usageContext);
    if (!run) return undefined;
    requireMonthlyBudget(plane, run.worker);
    if (run.runId !== undefined && isRunSpent(plane, run.worker, run.runId))
      throw new ApiError(409, "AGENT_RUN_BUDGET_EXCEEDED");
    return { workerId: run.worker.id, runId: run.runId };
  };
