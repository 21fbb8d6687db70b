/*
 * Lets administrators list, read and decide the approvals that are left to a reviewer, and shows
 * them in the form of governance approvals. read and decide pass through requireReviewed, which
 * admits only a pending approval of the same workspace that is meant for review. A decision is
 * applied to the execution and written to the audit log in one transaction.
 */
import { createHash } from "node:crypto";
import type { GovernanceApproval } from "@corvane/client-sdk/governance/approvals.ts";
import type { ApprovalRecord } from "@corvane/client-sdk/executions/records.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { displayNameOf } from "./access.ts";
import { measuredText, requireApproval, reviewableStep } from "./approvals.ts";
import type { ReviewedApprovals } from "./services.ts";
import { noteAllowedFiles, stepFilesFor } from "./stepFiles.ts";
import { recordOf, requireExecution } from "./store.ts";
import { decideApproval } from "./transitions.ts";

const MAX_NAMES_LENGTH = 400;

/**
 * A denial and a request for a revision look the same from here: both are shown as REJECTED.
 */
const STATES = {
  PENDING: "PENDING",
  APPROVED: "APPROVED",
  DENIED: "REJECTED",
  REVISION_REQUESTED: "REJECTED",
  EXPIRED: "EXPIRED",
} as const;

function viewOf(plane: ControlPlane, approval: ApprovalRecord): GovernanceApproval {
  const { workerName, requesterId } = requireExecution(plane, approval.attemptId).record;
  const requester = displayNameOf(plane, approval.workspaceId, requesterId);
  // Line breaks and runs of spaces become single spaces, so the names stay on one line. The cut
  // may split a surrogate pair, which toWellFormed mends below.
  const who = toPlainText(`${workerName} (${requester})`).replace(/\s+/g, " ").slice(0, MAX_NAMES_LENGTH);
  // With files defaulting to an empty list, a step without files has the same digest whether the
  // list is missing or empty: that of action and target alone.
  const { approvalId, attemptId, action, target, files = [], status, reason, resolvedAt } = approval;
  return {
    id: approvalId,
    runId: attemptId,
    capability: "agent.step",
    resourceType: "tool",
    resourceId: action,
    payloadDigest: createHash("sha256")
      .update(JSON.stringify([action, target, ...files]))
      .digest("hex"),
    sideEffects: `${who.toWellFormed()}: ${reviewableStep(approval) ?? action}`,
    state: STATES[status],
    ...(reason !== undefined && { evidence: reason }),
    expiresAt: approval.expiresAt,
    requestedAt: approval.createdAt,
    ...(resolvedAt !== undefined && { disposedAt: resolvedAt }),
  };
}

function requireReviewed(plane: ControlPlane, workspaceId: string, approvalId: string): ApprovalRecord {
  let approval;
  try {
    approval = requireApproval(plane, approvalId);
  } catch {
    // Reported below, like those of others.
  }
  // An unknown approval, one of another workspace and one not meant for review all give the same
  // 404, so the answer doesn't reveal which it was.
  if (approval?.workspaceId !== workspaceId || !approval.reviewedBy)
    throw new ApiError(404, "GOVERNANCE_APPROVAL_NOT_FOUND");
  // Has to come before the next check, which would report an expired approval as already disposed.
  if (approval.status === "EXPIRED") throw new ApiError(409, "GOVERNANCE_APPROVAL_EXPIRED");
  if (approval.status !== "PENDING") throw new ApiError(409, "GOVERNANCE_APPROVAL_ALREADY_DISPOSED");
  return approval;
}

export const createReviewedApprovals = (plane: ControlPlane): ReviewedApprovals => ({
  // What expires soonest comes first, and rowid settles ties in the order of insertion.
  list: (workspaceId, limit) =>
    plane.sql.all`SELECT record FROM execution_approvals
      WHERE record ->> 'workspaceId' = ${workspaceId} AND record ->> 'status' = 'PENDING'
        AND record ->> 'reviewedBy' = 'ADMINISTRATOR'
      ORDER BY record ->> 'expiresAt', rowid LIMIT ${limit}`.map((row) =>
      viewOf(plane, recordOf<ApprovalRecord>(row)),
    ),

  read: ({ workspaceId, actorId }, approvalId) => {
    const approval = requireReviewed(plane, workspaceId, approvalId);
    const { action, target, settings } = approval;
    return { action, target, settings, files: stepFilesFor(plane, approval, actorId) };
  },

  // All decisions share one transaction: if the second of three approvals turns out to be the
  // reviewer's own request, the first isn't decided either.
  decide: (reviewer, approvalIds, status, reason) =>
    plane.transaction(() => {
      const { workspaceId, actorId } = reviewer;
      const name = displayNameOf(plane, workspaceId, actorId);
      // The set drops repeated ids. A second round for the same id would find it no longer pending
      // and fail the whole call with a 409.
      for (const approvalId of new Set(approvalIds)) {
        const { attemptId, action, target, files } = requireReviewed(plane, workspaceId, approvalId);
        const execution = requireExecution(plane, attemptId);
        if (execution.record.requesterId === actorId)
          throw new ApiError(403, "GOVERNANCE_APPROVAL_SELF_REVIEW");
        if (status === "APPROVED") noteAllowedFiles(plane, approvalId, actorId);
        decideApproval(plane, execution, {
          status,
          reviewer: name,
          // The agent reads a reason as a new instruction.
          ...(status === "APPROVED" ? { scope: "ONCE" } : { reason }),
        });
        recordAudit(plane, reviewer, {
          action: status === "APPROVED" ? "approval.approved" : "approval.rejected",
          category: "APPROVAL",
          outcome: status === "APPROVED" ? "APPROVED" : "REJECTED",
          riskLevel: "HIGH",
          targetType: "execution_attempt",
          targetId: attemptId,
          targetDisplayName: execution.record.workerName,
          runId: attemptId,
          approvalId,
          payload: { step: action, effect: measuredText({ target, files }) },
          evidence: { reason },
        });
      }
      // Needs at least one id, and returns the view of the first only. The reason is added here
      // because decideApproval isn't given it for an approval.
      return { ...viewOf(plane, requireApproval(plane, approvalIds[0] as string)), evidence: reason };
    }),
});
