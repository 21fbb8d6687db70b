import { CONNECTOR_START_ACTION, type ApprovalRecord } from "@corvane/client-sdk/executions/records.ts";
import type { StatusReport } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { appendMessages } from "./messages.ts";
import { direct, enterState, isoTime, recordOf, save, type Execution } from "./store.ts";

/** The agent waits in the middle of a step, so the lease and its slot stay taken meanwhile. */
const APPROVAL_WAIT_MS = 60 * 60_000;

export type Decision = Pick<ApprovalRecord, "status" | "scope" | "reviewer" | "reason">;

export function requireApproval({ sql }: ControlPlane, approvalId: string): ApprovalRecord {
  const row = sql.get`SELECT record FROM execution_approvals WHERE id = ${approvalId}`;
  if (!row) throw new ApiError(404, "EXECUTION_APPROVAL_NOT_FOUND");
  return recordOf(row);
}

export function requestApproval(
  plane: ControlPlane,
  execution: Execution,
  { approvalId, action, target }: NonNullable<StatusReport["approval"]>,
): void {
  const { record, control } = execution;
  if (record.state !== "RUNNING") throw new ApiError(409, "EXECUTION_STATE_CONFLICT");
  const isCovered = plane.sql.get`SELECT 1 FROM execution_approvals
    WHERE attempt_id = ${record.id} AND record ->> 'scope' = 'TASK' AND record ->> 'action' = ${action}`;
  if (isCovered && action !== CONNECTOR_START_ACTION) {
    direct(execution, { approval: { approvalId, status: "APPROVED" } });
    return save(plane, execution, "EXECUTION_PROGRESS_REPORTED");
  }
  const now = plane.now();
  const expiresAt = isoTime(now + APPROVAL_WAIT_MS);
  const approval: ApprovalRecord = {
    approvalId,
    attemptId: record.id,
    workspaceId: record.workspaceId,
    workItemId: record.workItemId,
    action,
    target,
    status: "PENDING",
    createdAt: isoTime(now),
    expiresAt,
  };
  plane.sql
    .run`INSERT INTO execution_approvals VALUES (${approvalId}, ${record.id}, ${JSON.stringify(approval)})`;
  control.remainingMs = (control.deadline ?? now) - now;
  control.deadline = now + APPROVAL_WAIT_MS;
  const content = JSON.stringify({ approvalId, action, target, expiresAt });
  appendMessages(plane, execution, [{ kind: "APPROVAL_REQUEST", content }]);
  enterState(plane, execution, "AWAITING_APPROVAL");
}

/** Closes the execution's pending approval, if it has one. Leaves its state to the caller. */
export function closeApproval(plane: ControlPlane, execution: Execution, decision: Decision): void {
  const row = plane.sql.get`SELECT record FROM execution_approvals
    WHERE attempt_id = ${execution.record.id} AND record ->> 'status' = 'PENDING'`;
  if (!row) return;
  const closed = { ...recordOf<ApprovalRecord>(row), ...decision, resolvedAt: isoTime(plane.now()) };
  const { approvalId, status, reviewer, reason } = closed;
  plane.sql.run`UPDATE execution_approvals SET record = ${JSON.stringify(closed)} WHERE id = ${approvalId}`;
  direct(execution, { approval: { approvalId, status, ...(reason !== undefined && { reason }) } });
  const content = JSON.stringify({ approvalId, status, reviewer, reason });
  appendMessages(plane, execution, [{ kind: "APPROVAL_RESOLVED", content }]);
}

/** The agent continues either way: with the step, or without it. */
export function decideApproval(plane: ControlPlane, execution: Execution, decision: Decision): void {
  const { control } = execution;
  control.hasEffects ||= decision.status === "APPROVED";
  control.deadline = plane.now() + (control.remainingMs ?? 0);
  closeApproval(plane, execution, decision);
  enterState(plane, execution, "RUNNING");
}
