import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { appendEvent, forgetEvents } from "../events/eventLog.ts";
import { deleteUnusedFilesOf, deleteUnusedUploads } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { listHumanRequests } from "./humanRequests.ts";
import { OUTPUT_OWNER } from "./services.ts";
import { REPLY_OWNER, requireExecution } from "./store.ts";
import { finish } from "./transitions.ts";
import { withdrawNotices } from "./waitingNotices.ts";

/**
 * What an agent was asked, did and answered for one member goes with the conversation that it belongs to, and with the
 * member's account. What it has cost stays: the usage ledger holds that, and no word of theirs.
 *
 * Triggers note the executions, as conversations also end along with a membership or an account.
 */

const IS_OWN = `record ->> '$.source.type' IN ('DIRECT', 'AGENT_TEST', 'ASSISTANT_CHANNEL') AND work_item_id IS NULL`;

export const forgottenExecutionsMigration = `
  CREATE TABLE forgotten_executions (
    attempt_id TEXT PRIMARY KEY REFERENCES executions (id) ON DELETE CASCADE
  ) STRICT, WITHOUT ROWID;
  CREATE TRIGGER forget_executions_of_closed_account AFTER DELETE ON accounts BEGIN
    INSERT OR IGNORE INTO forgotten_executions
      SELECT id FROM executions WHERE record ->> 'requesterId' = OLD.id AND ${IS_OWN};
  END;
  INSERT INTO forgotten_executions
    SELECT id FROM executions WHERE record ->> 'requesterId' NOT IN (SELECT id FROM accounts) AND ${IS_OWN}`;

const MAX_AT_ONCE = 20;

function forget(plane: ControlPlane, attemptId: string): void {
  const { sql } = plane;
  const execution = requireExecution(plane, attemptId);
  const { record } = execution;
  if (!isTerminalExecutionState(record.state)) {
    record.cancelReason = "CONVERSATION_DELETED";
    finish(plane, execution, "CANCELLED");
  }
  const { id, tenantId, workspaceId, requesterId, workerId, runtimeId, version } = record;
  // Administrators were told of some steps.
  for (const approval of sql.all`SELECT id FROM execution_approvals WHERE attempt_id = ${id}`)
    plane.service(notifier).withdraw(workspaceId, { key: String(approval["id"]) });
  withdrawNotices(plane, record);
  for (const { requestId } of listHumanRequests(plane, id))
    deleteUnusedFilesOf(plane, record, { type: REPLY_OWNER, id: requestId });
  deleteUnusedFilesOf(plane, record, { type: OUTPUT_OWNER, id });
  const inputs = sql.all`SELECT file_id FROM execution_inputs WHERE attempt_id = ${id}`;
  sql.run`DELETE FROM executions WHERE id = ${id}`;
  deleteUnusedUploads(
    plane,
    inputs.map((row) => String(row["file_id"])),
  );
  forgetEvents(plane, id);
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId: requesterId },
    {
      aggregateType: "execution",
      aggregateId: id,
      aggregateVersion: version + 1,
      eventType: "EXECUTION_DELETED",
      payload: { attemptId: id, workerId, runtimeId },
    },
  );
}

export const forgetExecutions = (
  plane: ControlPlane,
  requesterId: string,
  { type, id }: Required<ExecutionRecord["source"]>,
  attemptIds?: readonly string[],
): void =>
  plane.transaction(() => {
    const rows = plane.sql.all`SELECT id FROM executions WHERE source_id = ${id}
      AND record ->> '$.source.type' = ${type} AND record ->> 'requesterId' = ${requesterId}`;
    const found = rows.map((row) => String(row["id"]));
    for (const each of found) if (attemptIds?.includes(each) !== false) forget(plane, each);
  });

/** Those that have begun since then. One of them may have begun for something else, of which nobody hears either. */
export function takeBackExecutions(
  { sql }: ControlPlane,
  requesterId: string,
  { type, id }: Required<ExecutionRecord["source"]>,
  since: number,
): void {
  sql.run`UPDATE executions SET control = json_set(control, '$.isTakenBack', json('true'))
    WHERE source_id = ${id} AND record ->> '$.source.type' = ${type} AND record ->> 'requesterId' = ${requesterId}
      AND record ->> 'createdAt' >= ${new Date(since).toISOString()}`;
}

export function forgetNoted(plane: ControlPlane): void {
  for (const row of plane.sql.all`SELECT attempt_id FROM forgotten_executions LIMIT ${MAX_AT_ONCE}`)
    plane.transaction(() => forget(plane, String(row["attempt_id"])));
}
