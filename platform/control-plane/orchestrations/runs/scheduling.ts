import type { ControlPlane } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { workspacePolicy } from "../governance/policy.ts";
import type { StoredRun } from "./store.ts";

/** What the rest of the domain asks of the engine. */
export interface RunScheduler {
  /** Call it, after the commit, when something may let the run go on. */
  wake(runId: string): void;
  /** Leaves a finished run as it is. */
  cancel(runId: string, reason: string): void;
}

export const runScheduler = serviceKey<RunScheduler>("orchestration run scheduler");

/** Runs that wait for somebody, or for their model, take no room. */
export const takesRoom = ({ status, idleSince }: Pick<StoredRun, "status" | "idleSince">): boolean =>
  status === "RUNNING" && idleSince === undefined;

/** Whether the workspace's policy lets another run work now. */
export function hasRoom(plane: ControlPlane, scope: WorkspaceScope): boolean {
  const row = plane.sql.get`SELECT count(*) AS working FROM orchestration_runs
    WHERE workspace_id = ${scope.workspaceId} AND status = 'RUNNING' AND parent_id IS NULL
      AND record ->> 'idleSince' IS NULL`;
  return Number(row?.["working"]) < workspacePolicy(plane, scope).maxConcurrentRuns;
}
