import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { line } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { executionQueue } from "../../executions/services.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import { billedMonth, callsOf, type WorkerRun } from "../../usage/services.ts";
import { requireInvokable } from "../access.ts";
import { squadAccess, type Member } from "../services.ts";
import { findWorker, type Worker } from "../store.ts";

const callsOfMonth = (plane: ControlPlane, { id }: Worker): Fragment =>
  callsOf("worker", id, billedMonth(plane).startedAt);

const sumOf = (plane: ControlPlane, select: Fragment) => allRows(plane, select)[0]?.["sum"] as number;

/** Without what has no price. */
export const monthCost = (plane: ControlPlane, worker: Worker): number =>
  sumOf(plane, fragment`SELECT total(cost) AS sum FROM ${callsOfMonth(plane, worker)}`);

export const unpricedMonthTokens = (plane: ControlPlane, worker: Worker): number =>
  sumOf(plane, fragment`SELECT total(unpriced_tokens) AS sum FROM ${callsOfMonth(plane, worker)}`);

export function isMonthSpent(plane: ControlPlane, worker: Worker): boolean {
  const limit = worker.budget?.monthlyCostBudget ?? 0;
  return limit > 0 && monthCost(plane, worker) >= limit;
}

export function requireMonthlyBudget(plane: ControlPlane, worker: Worker): void {
  if (isMonthSpent(plane, worker)) throw new ApiError(409, "AGENT_BUDGET_EXCEEDED");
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

type UsageContext = z.infer<typeof usageContextSchema>;

/** As the team is now: its edit neither ends a running turn nor frees it from the budget. */
function currentTeam(plane: ControlPlane, member: Member, context: UsageContext) {
  if ("squadId" in context) {
    const { squadId } = context;
    const [squads] = plane.services(squadAccess);
    return { squadId, squadVersion: squads?.find(member, squadId)?.version ?? context.squadVersion };
  }
  if (!("rootWorkerId" in context)) return undefined;
  const { rootWorkerId } = context;
  return {
    rootWorkerId,
    rootVersion: findWorker(plane, member, rootWorkerId)?.version ?? context.rootVersion,
  };
}

/** A conversation's run whose first call was allowed. Only the desktop that began it knows its id. */
function findBegunRun(plane: ControlPlane, member: Member, { workerId, runId }: UsageContext) {
  const worker = findWorker(plane, member, workerId);
  if (!worker || runId === undefined) return undefined;
  const isBegun = plane.sql.get`SELECT 1 FROM worker_runs
    WHERE worker_id = ${worker.id} AND run_id = ${runId} AND NOT is_execution`;
  return isBegun && { worker, runId };
}

/** Only those who may run a worker can spend its budget, and a run that they have begun goes on within it. */
function runNamedBy(plane: ControlPlane, member: Member, usageContext: unknown) {
  // As for every call of a session's own agent.
  if (usageContext === undefined) return undefined;
  const context = tryParse(usageContextSchema, usageContext);
  if (!context) return undefined;
  try {
    const worker = requireInvokable(plane, member, context.workerId, currentTeam(plane, member, context));
    return { worker, runId: context.runId };
  } catch (failure) {
    if (failure instanceof ApiError) return findBegunRun(plane, member, context);
    throw failure;
  }
}

/**
 * A sub-agent's model calls count against its month and among its runs, as its executions do. Once a limit is reached,
 * no further call is made, while the answer that has reached it is kept.
 */
export const workerOfCall =
  (plane: ControlPlane) =>
  (member: Member, usageContext: unknown, execution: ExecutionRecord | undefined): WorkerRun | undefined => {
    const run = execution
      ? { worker: findWorker(plane, member, execution.workerId), runId: execution.id }
      : runNamedBy(plane, member, usageContext);
    if (!run?.worker) return execution && { workerId: execution.workerId, runId: execution.id };
    const { worker, runId } = run;
    const isOver = runId !== undefined && isRunSpent(plane, worker, runId);
    if (isOver || isMonthSpent(plane, worker)) {
      const code = isOver ? "AGENT_RUN_BUDGET_EXCEEDED" : "AGENT_BUDGET_EXCEEDED";
      if (execution) plane.service(executionQueue).stop(execution.id, code);
      throw new ApiError(409, code);
    }
    return { workerId: worker.id, runId };
  };
