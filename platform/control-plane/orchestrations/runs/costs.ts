import {
  MICROS_PER_USD,
  type OrchestrationWorkspacePolicy,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { billedMonth } from "../../usage/services.ts";
import { workspacePolicy } from "../governance/policy.ts";
import { RUN_EXECUTION_SOURCE } from "./component.ts";
import { runScheduler } from "./scheduling.ts";
import { findRun, selectRuns, type StoredRun } from "./store.ts";

/** What models cost that work for runs, for the limits of the workspace's policy. */

export const COST_LIMIT_REACHED = "ORCHESTRATION_COST_LIMIT_REACHED";

/** A month's costs outlive its runs. */
export const CREATE_RUN_COSTS = `
  CREATE TABLE orchestration_run_costs (
    run_id TEXT PRIMARY KEY REFERENCES orchestration_runs (id) ON DELETE CASCADE,
    micros REAL NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE orchestration_month_costs (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    month TEXT NOT NULL,
    micros REAL NOT NULL,
    PRIMARY KEY (workspace_id, month)
  ) STRICT, WITHOUT ROWID`;

/** A run pays for those that it calls. */
function payerOf(plane: ControlPlane, run: StoredRun): StoredRun {
  const parent = run.parentRunId ? findRun(plane, run.parentRunId) : undefined;
  return parent ? payerOf(plane, parent) : run;
}

export function isMonthSpent(
  plane: ControlPlane,
  { workspaceId }: Pick<WorkspaceScope, "workspaceId">,
  { monthlyCostLimitMicros: limit }: OrchestrationWorkspacePolicy,
): boolean {
  if (limit === 0) return false;
  const row = plane.sql.get`SELECT micros FROM orchestration_month_costs
    WHERE workspace_id = ${workspaceId} AND month = ${billedMonth(plane).name}`;
  return Number(row?.["micros"] ?? 0) >= limit;
}

export function isRunSpent(
  plane: ControlPlane,
  run: StoredRun,
  { perRunCostLimitMicros: limit }: OrchestrationWorkspacePolicy,
): boolean {
  if (limit === 0) return false;
  const { id } = payerOf(plane, run);
  const row = plane.sql.get`SELECT micros FROM orchestration_run_costs WHERE run_id = ${id}`;
  return Number(row?.["micros"] ?? 0) >= limit;
}

/** Agents call with their execution's session, and nodes with the run's. */
function runOfSession(plane: ControlPlane, sessionId: string): StoredRun | undefined {
  const source = plane.service(executionQueue).find(sessionId)?.source;
  if (!source) return findRun(plane, sessionId);
  return source.type === RUN_EXECUTION_SOURCE && source.id ? findRun(plane, source.id) : undefined;
}

export function recordRunCost(
  plane: ControlPlane,
  { sessionId }: WorkspaceCaller,
  cost: number | undefined,
): void {
  // Where people set the limits, they read which models have no price.
  if (cost === undefined || cost === 0) return;
  const run = runOfSession(plane, sessionId);
  if (!run) return;
  const { workspaceId } = run;
  const micros = cost * MICROS_PER_USD;
  plane.sql.run`INSERT INTO orchestration_run_costs VALUES (${payerOf(plane, run).id}, ${micros})
    ON CONFLICT DO UPDATE SET micros = micros + excluded.micros`;
  plane.sql
    .run`INSERT INTO orchestration_month_costs VALUES (${workspaceId}, ${billedMonth(plane).name}, ${micros})
    ON CONFLICT DO UPDATE SET micros = micros + excluded.micros`;
  const policy = workspacePolicy(plane, run);
  const stopsAll = policy.costLimitAction === "STOP_ACTIVE" && isMonthSpent(plane, run, policy);
  const stopped = stopsAll
    ? selectRuns(plane, fragment`workspace_id = ${workspaceId} AND is_live = 1`)
    : isRunSpent(plane, run, policy)
      ? [run]
      : [];
  for (const { id } of stopped) plane.afterCommit(() => plane.service(runScheduler).wake(id));
}
