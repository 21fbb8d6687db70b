/*
 * Hands out the step policy for agents and stores the usage that desktops report, by workspace,
 * member and session. Reports may arrive more than once: the primary keys of the three tables let
 * a repeated row be recognized instead of counted twice. Forgetting a session clears its
 * executions and notices but leaves the usage rows.
 */
import { workbenchOperations } from "@corvane/client-sdk/controlPlane/operations/workbench.ts";
import { DEFAULT_AGENT_RUNTIME_STEP_POLICY } from "@corvane/client-sdk/workbench/stepPolicy.ts";
import { executionQueue } from "../executions/services.ts";
import { controlPlaneModule } from "../module.ts";
import { notifier } from "../notifications/services.ts";

/**
 * These columns open each table's primary key, so sessions of different members never collide, and
 * deleting a workspace removes its usage.
 */
const reporter = `workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL,
    session_key TEXT NOT NULL`;

/**
 * Turns are told apart by their sequence within the session, agent calls by their key.
 */
const createUsage = `
  CREATE TABLE workbench_usage_sessions (
    ${reporter},
    started_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, session_key)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE workbench_usage_turns (
    ${reporter},
    sequence INTEGER NOT NULL,
    occurred_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, session_key, sequence)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE workbench_usage_agent_calls (
    ${reporter},
    call_key TEXT NOT NULL,
    occurred_at INTEGER NOT NULL,
    outcome TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, session_key, call_key)
  ) STRICT, WITHOUT ROWID`;

/** The limits of a workspace's agents, and what desktops report about their use. */
export const workbench = controlPlaneModule({
  name: "workbench",
  operations: workbenchOperations,
  migrations: { "create-usage": createUsage },
  handlers: (plane) => ({
    // The same policy for each workspace and caller; nothing is read from the database.
    getAgentRuntimeStepPolicyV1: () => DEFAULT_AGENT_RUNTIME_STEP_POLICY,

    reportWorkbenchUsageV1: ({ actorId }, _tenantId, workspaceId, { sessions, turns, agentCalls }) =>
      plane.transaction(() => {
        // One transaction for all three lists: if a row fails with an error, nothing of the report
        // is kept.
        const { sql } = plane;
        // A session reported again keeps its first start.
        for (const { sessionKeyHash, startedAt } of sessions) {
          sql.run`INSERT OR IGNORE INTO workbench_usage_sessions
            VALUES (${workspaceId}, ${actorId}, ${sessionKeyHash}, ${Date.parse(startedAt)})`;
        }
        for (const { sessionKeyHash, turnSequence, occurredAt } of turns) {
          sql.run`INSERT OR IGNORE INTO workbench_usage_turns
            VALUES (${workspaceId}, ${actorId}, ${sessionKeyHash}, ${turnSequence}, ${Date.parse(occurredAt)})`;
        }
        // A call that was reported as failed may have succeeded later in its turn.
        for (const { sessionKeyHash, callKeyHash, occurredAt, outcome } of agentCalls) {
          // Replaces the time along with the outcome, so the report that arrives last wins.
          sql.run`INSERT OR REPLACE INTO workbench_usage_agent_calls
            VALUES (${workspaceId}, ${actorId}, ${sessionKeyHash}, ${callKeyHash}, ${Date.parse(occurredAt)}, ${outcome})`;
        }
      }),

    forgetWorkbenchSessionV1: ({ actorId }, workspaceId, id) =>
      plane.transaction(() => {
        // Limited to the caller's own executions.
        plane.service(executionQueue).forget(actorId, { type: "DIRECT", id });
        for (const type of ["WORKBENCH_SESSION", "TODAY_COMPANION"])
          plane.service(notifier).withdraw(workspaceId, { target: { type, id } }, actorId);
      }),
  }),
});
