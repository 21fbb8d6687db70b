import type { ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { workspacePolicy } from "../governance/policy.ts";
import { awaitedMembers } from "./awaited.ts";
import { selectRuns, type StoredRun } from "./store.ts";

/** Which of the runs that wait for their turn begins next. */

const MAX_LOOKED_AT = 100;

/** Runs that wait for somebody, or for their model, take no room. */
export const takesRoom = ({ status, idleSince }: Pick<StoredRun, "status" | "idleSince">): boolean =>
  status === "RUNNING" && idleSince === undefined;

/** What keeps the schedule's next run waiting, the oldest first. What waits for people may do so for days. */
const holdersOf = (plane: ControlPlane, scheduleId: string): StoredRun[] =>
  selectRuns(plane, fragment`source_id = ${scheduleId} AND is_live = 1 ORDER BY position`).filter(
    (run) => run.source === "TRIGGER_DELIVERY" && awaitedMembers(plane, run).length === 0,
  );

/** Whether one of the schedule's runs waits for its turn already. */
export const hasWaitingRun = (plane: ControlPlane, scheduleId: string): boolean =>
  holdersOf(plane, scheduleId).some(({ status }) => status === "QUEUED");

/** Whether a run may begin: the policy has room for it, and its schedule's runs work one after the other. */
export function mayBegin(
  plane: ControlPlane,
  run: WorkspaceScope & Pick<StoredRun, "source" | "sourceId"> & { readonly id?: string },
): boolean {
  const { source, sourceId } = run;
  const [holder] = source === "TRIGGER_DELIVERY" && sourceId ? holdersOf(plane, sourceId) : [];
  return (!holder || holder.id === run.id) && hasRoom(plane, run);
}

/** The next one that waits for its turn. */
export const nextToBegin = (plane: ControlPlane, { workspaceId }: WorkspaceScope): StoredRun | undefined =>
  selectRuns(
    plane,
    fragment`workspace_id = ${workspaceId} AND status = 'QUEUED' ORDER BY position LIMIT ${MAX_LOOKED_AT}`,
  ).find((run) => mayBegin(plane, run));

/** Whether the workspace's policy lets another run work now. */
function hasRoom(plane: ControlPlane, scope: WorkspaceScope): boolean {
  const row = plane.sql.get`SELECT count(*) AS working FROM orchestration_runs
    WHERE workspace_id = ${scope.workspaceId} AND status = 'RUNNING' AND parent_id IS NULL
      AND record ->> 'idleSince' IS NULL`;
  return Number(row?.["working"]) < workspacePolicy(plane, scope).maxConcurrentRuns;
}
