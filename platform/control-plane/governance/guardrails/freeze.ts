/*
 * Freezes and unfreezes a workspace. Each change adds a numbered incident, and the newest one is
 * the state that the other functions read. Freezing pauses the working executions and notes which
 * ones, so that the end resumes just those; meanwhile a hook on state changes holds back whatever
 * would be queued. Calls already under way listen to a shared abort signal per workspace, which
 * fires once the freeze is committed.
 */
import type { ExecutionRecord, ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type { GovernanceIncident } from "@corvane/client-sdk/governance/approvals.ts";
import { appendEvent } from "../../events/eventLog.ts";
import { executionQueue } from "../../executions/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { provide, serviceKey } from "../../services.ts";
import { recordAudit, WORKSPACE_FROZEN, type WorkspaceFreeze } from "../services.ts";

/**
 * Rows of governance_incidents are added and not changed, so the table is also the history. The
 * primary key of frozen_executions lets an execution be noted once, however often the freeze
 * pauses it.
 */
export const incidentsMigration = `
  CREATE TABLE governance_incidents (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    version INTEGER NOT NULL,
    frozen INTEGER NOT NULL,
    evidence TEXT NOT NULL,
    changed_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, version)
  ) STRICT;
  -- What the freeze has paused, and its end resumes.
  CREATE TABLE frozen_executions (
    attempt_id TEXT PRIMARY KEY REFERENCES executions (id) ON DELETE CASCADE,
    workspace_id TEXT NOT NULL
  ) STRICT;
  CREATE INDEX frozen_executions_of_workspace ON frozen_executions (workspace_id)`;

export const listIncidents = (
  { sql }: ControlPlane,
  workspaceId: string,
  limit: number,
): GovernanceIncident[] =>
  sql.all`SELECT version, frozen, evidence, changed_at FROM governance_incidents
    WHERE workspace_id = ${workspaceId} ORDER BY version DESC LIMIT ${limit}`.map((row) => ({
    frozen: row["frozen"] === 1,
    version: row["version"] as number,
    evidence: row["evidence"] as string,
    changedAt: new Date(row["changed_at"] as number).toISOString(),
  }));

/** Asked with every call of a model. */
const isFrozen = ({ sql }: ControlPlane, workspaceId: string) =>
  sql.get`SELECT frozen FROM governance_incidents
    WHERE workspace_id = ${workspaceId} ORDER BY version DESC LIMIT 1`?.["frozen"] === 1;

const stops = serviceKey<Map<string, AbortController>>("freeze signals");
export const freezeSignals = provide(stops, () => new Map<string, AbortController>());

export const createFreeze = (plane: ControlPlane): WorkspaceFreeze => ({
  isFrozen: (workspaceId) => isFrozen(plane, workspaceId),
  // Callers in one workspace share a signal until a freeze fires it. One asked for afterwards is
  // new and not aborted, so it doesn't tell whether the workspace is frozen; isFrozen does.
  signal(workspaceId) {
    const signals = plane.service(stops);
    const stop = signals.get(workspaceId) ?? new AbortController();
    signals.set(workspaceId, stop);
    return stop.signal;
  },
});

/** One that waits for an answer does nothing; it is paused as soon as it could go on. */
const WORKING: readonly ExecutionState[] = ["QUEUED", "LEASED", "RUNNING", "AWAITING_APPROVAL"];

function pause(plane: ControlPlane, { id, workspaceId, pauseRequested }: ExecutionRecord): void {
  // Someone else's pause isn't noted here, so the end of the freeze leaves it in place.
  if (pauseRequested) return;
  // In an emergency, one execution that can't be paused must not keep the others running.
  try {
    // Note and pause belong together: if the pause throws, no note may remain that would later
    // resume the execution. The note may exist already when a held execution is queued again.
    plane.transaction(() => {
      plane.sql.run`INSERT OR IGNORE INTO frozen_executions VALUES (${id}, ${workspaceId})`;
      plane.service(executionQueue).pause(id);
    });
  } catch (failure) {
    console.error(`[control-plane] Execution ${id} was not paused by the freeze.`, failure);
  }
}

/** While a workspace is frozen nothing new starts there, and nothing goes on. */
export const holdFrozenExecutions =
  (plane: ControlPlane) =>
  (execution: ExecutionRecord, previous: ExecutionState | undefined): void => {
    if (execution.state !== "QUEUED" || !isFrozen(plane, execution.workspaceId)) return;
    // Without a previous state the execution is just being created, so it is refused. One that
    // returns to the queue is paused instead, as its work must not be lost.
    if (previous === undefined) throw new ApiError(409, WORKSPACE_FROZEN);
    pause(plane, execution);
  };

function resumeAll(plane: ControlPlane, workspaceId: string): void {
  const queue = plane.service(executionQueue);
  // Notes are taken out as they are read, so a later freeze starts with none.
  const paused = plane.sql.all`DELETE FROM frozen_executions WHERE workspace_id = ${workspaceId}
    RETURNING attempt_id`;
  for (const { attempt_id: id } of paused) {
    const execution = queue.find(id as string);
    // One that hasn't reached its pause yet is resumed too; one that has ended meanwhile is left
    // alone.
    if (execution?.state === "PAUSED" || execution?.pauseRequested) queue.resume(execution.id);
  }
}

/** A repeated change, as after a lost response, changes nothing. */
export const changeIncident = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  frozen: boolean,
  evidence: string,
): GovernanceIncident =>
  plane.transaction(() => {
    const { tenantId, workspaceId } = caller;
    const [current] = listIncidents(plane, workspaceId, 1);
    if (current && current.frozen === frozen) return current;
    // A workspace that was never frozen has nothing to end.
    if (!current && !frozen) throw new ApiError(409, "GOVERNANCE_INCIDENT_NOT_FROZEN");
    const version = (current?.version ?? 0) + 1;
    // Must come before the executions are touched. On the way out, resuming puts them back in the
    // queue, and holdFrozenExecutions would pause them again if the newest incident still said
    // frozen.
    plane.sql.run`INSERT INTO governance_incidents
      VALUES (${workspaceId}, ${version}, ${Number(frozen)}, ${evidence}, ${plane.now()})`;
    if (frozen) {
      const filter = { workspaceId, states: WORKING };
      for (const execution of plane.service(executionQueue).list(filter, -1)) pause(plane, execution);
    } else resumeAll(plane, workspaceId);
    appendEvent(
      plane,
      { tenantId, workspaceId },
      {
        aggregateType: "governance_incident",
        aggregateId: workspaceId,
        aggregateVersion: version,
        eventType: frozen ? "WORKSPACE_FROZEN" : "WORKSPACE_UNFROZEN",
      },
    );
    recordAudit(plane, caller, {
      action: frozen ? "incident.enabled" : "incident.disabled",
      targetType: "incident",
      targetId: workspaceId,
      riskLevel: "CRITICAL",
      evidence: { reason: evidence },
    });
    if (frozen) {
      // Waits for the commit, so that a change rolled back cuts nobody off. The signal leaves the
      // map before it fires, so whoever asks next gets a fresh one.
      plane.afterCommit(() => {
        const signals = plane.service(stops);
        const stop = signals.get(workspaceId);
        signals.delete(workspaceId);
        stop?.abort();
      });
    }
    return listIncidents(plane, workspaceId, 1)[0] as GovernanceIncident;
  });
