import { recordAudit } from "../governance/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { displayNameOf, requireOwn } from "./access.ts";
import { requireApproval, type Decision } from "./approvals.ts";
import { noteAllowedFiles } from "./stepFiles.ts";
import { requireExecution } from "./store.ts";
import { decideApproval } from "./transitions.ts";

/** What the requester says to a step, of which they were shown everything. */
export function decideOwnApproval(
  plane: ControlPlane,
  { actorId, tenantId }: { readonly actorId: string; readonly tenantId: string },
  approvalId: string,
  decision: Decision,
): void {
  plane.transaction(() => {
    const { attemptId, workspaceId, status, reviewedBy, action } = requireApproval(plane, approvalId);
    const execution = requireOwn(plane, { actorId }, tenantId, attemptId);
    if (reviewedBy) throw new ApiError(403, "EXECUTION_APPROVAL_ADMINISTRATOR_REQUIRED");
    if (status !== "PENDING") throw new ApiError(409, "EXECUTION_APPROVAL_NOT_PENDING");
    const reviewer = displayNameOf(plane, workspaceId, actorId);
    const isApproved = decision.status === "APPROVED";
    if (isApproved) noteAllowedFiles(plane, approvalId, actorId);
    decideApproval(plane, execution, { ...decision, reviewer });
    recordAudit(
      plane,
      { tenantId, workspaceId, actorId },
      {
        action: isApproved ? "approval.approved" : "approval.rejected",
        category: "APPROVAL",
        outcome: isApproved ? "APPROVED" : "REJECTED",
        targetType: "execution_attempt",
        targetId: attemptId,
        targetDisplayName: execution.record.workerName,
        runId: attemptId,
        approvalId,
        // What exactly an agent does on its requester's own computer is nobody else's business.
        payload: { step: action, scope: decision.scope ?? null },
      },
    );
  });
}

/** Its requester can't allow it themselves, and has the agent go on. */
export function leaveStepOut(plane: ControlPlane, attemptId: string, reason?: string): void {
  decideApproval(plane, requireExecution(plane, attemptId), { status: "DENIED", reason });
}
