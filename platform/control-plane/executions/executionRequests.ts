/*
 * Lets people read and decide what their executions ask of them, and upload files for a reply.
 * Handlers for a single request go from its `attemptId` to the execution and check the caller
 * against that. Reading needs an execution that the caller can see, while answering a human
 * request needs one of their own whose request is still pending. Decisions go to
 * `decideOwnApproval` and answers to `answer`.
 */
import { executionRequestOperations } from "@corvane/client-sdk/controlPlane/operations/executions.ts";
import { approvalReauthorizationIntent } from "@corvane/client-sdk/workItems/intents.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { authorizeUpload, listFiles, requireReadableFile } from "../files/fileStore.ts";
import { fileOwnerKinds } from "../files/owners.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type Principal } from "../module.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions } from "../runtimeIdentity/services.ts";
import { provide } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { isVisible, requireOwn, requireVisible, visibleInTenant } from "./access.ts";
import { requireApproval, type Decision } from "./approvals.ts";
import { decideOwnApproval } from "./ownDecisions.ts";
import { draftOf, listHumanRequests, requireHumanRequest, saveDraft } from "./humanRequests.ts";
import { mayReadApproval, observedApproval } from "./observers.ts";
import { actAs } from "./queue.ts";
import { executionNotFound, REPLY_OWNER, requireExecution, selectExecutions } from "./store.ts";
import { createReviewedApprovals } from "./reviewedApprovals.ts";
import { reviewedApprovals } from "./services.ts";
import { stepFilesFor } from "./stepFiles.ts";
import { answer } from "./transitions.ts";

const MAX_REPLY_FILE_BYTES = 200 * 1024 * 1024;

/** The execution that waits for the caller's answer to this request. */
function requirePending(plane: ControlPlane, caller: Principal, tenantId: string, requestId: string) {
  // Ownership is checked before the status, so that others aren't told whether the request is
  // still open.
  const { attemptId, status } = requireHumanRequest(plane, requestId);
  const execution = requireOwn(plane, caller, tenantId, attemptId);
  if (status !== "PENDING") throw new ApiError(409, "EXECUTION_HUMAN_REQUEST_NOT_PENDING");
  return execution;
}

/** Once: a conversation gives its files along with each answer. */
function addInput({ sql }: ControlPlane, attemptId: string, { id, fileName, sha256 }: FileRecord): void {
  // Compares name and content, not the id: the same file uploaded again isn't added, but the same
  // bytes under another name are. Each insert sees those before it, so duplicates within one
  // answer fall away too.
  sql.run`INSERT INTO execution_inputs SELECT ${attemptId}, ${id} WHERE NOT EXISTS (
    SELECT 1 FROM execution_inputs JOIN files ON files.id = file_id
    WHERE attempt_id = ${attemptId} AND file_name = ${fileName} AND sha256 = ${sha256})`;
}

/** Approvals and questions: what executions ask of their requesters. */
export const executionRequests = controlPlaneModule({
  name: "execution-requests",
  dependsOn: ["executions"],
  operations: executionRequestOperations,
  provides: [
    provide(reviewedApprovals, createReviewedApprovals),
    provide(fileOwnerKinds, (plane) => ({
      type: REPLY_OWNER,
      maxBytes: MAX_REPLY_FILE_BYTES,
      // `ownerId` is the id of the human request. Whoever may see its execution may read the
      // files, also after the answer.
      canRead: ({ actorId }, { ownerId }) =>
        isVisible(
          plane,
          requireExecution(plane, requireHumanRequest(plane, ownerId).attemptId).record,
          actorId,
        ),
      // The request may have been answered while the upload was under way; then this throws.
      onCommit: (caller, { ownerId }) => void requirePending(plane, caller, caller.tenantId, ownerId),
    })),
  ],
  handlers: (plane) => {
    const answerable = <Request extends { attemptId: string; reviewedBy?: string }>(
      caller: Principal,
      tenantId: string,
      request: Request,
    ) => {
      // Also the access check of the handlers that call it: an execution that the caller can't see
      // makes it throw. With `reviewedBy` set, not even the requester is said to be able to
      // respond.
      const { record } = requireVisible(plane, caller, tenantId, request.attemptId);
      return { ...request, viewerCanRespond: record.requesterId === caller.actorId && !request.reviewedBy };
    };

    const decide = (caller: Principal, tenantId: string, approvalId: string, decision: Decision) =>
      decideOwnApproval(plane, { ...caller, tenantId }, approvalId, decision);

    return {
      getExecutionApprovalV1: (caller, tenantId, id) => {
        const approval = requireApproval(plane, id);
        const { record } = requireExecution(plane, approval.attemptId);
        // Others who can see the execution get a reduced approval instead of an error. Nothing is
        // returned before `answerable` has checked that they can see it at all.
        const isTheirs = mayReadApproval(plane, record, approval, caller);
        return answerable(caller, tenantId, isTheirs ? approval : observedApproval(approval));
      },
      listExecutionApprovalFilesV1: (caller, tenantId, id) => {
        const approval = requireApproval(plane, id);
        const { record } = requireVisible(plane, caller, tenantId, approval.attemptId);
        // Step files have no reduced form, so seeing the execution isn't enough here.
        if (!mayReadApproval(plane, record, approval, caller))
          throw new ApiError(403, "EXECUTION_APPROVAL_ACCESS_DENIED");
        return stepFilesFor(plane, approval, caller.actorId);
      },
      approveExecutionV1: (caller, tenantId, id) =>
        decide(caller, tenantId, id, { status: "APPROVED", scope: "ONCE" }),
      approveExecutionTaskScopeV1: (caller, tenantId, id) =>
        decide(caller, tenantId, id, { status: "APPROVED", scope: "TASK" }),
      // Approvals here don't lapse before they expire, so there is only the proof to check.
      reauthorizeLocalExecutionApprovalV1: (caller, tenantId, id, assertion) => {
        const { attemptId, workspaceId, status } = requireApproval(plane, id);
        const { record } = requireOwn(plane, caller, tenantId, attemptId);
        // Checked before the assertion is consumed, so a decided approval uses up none.
        if (status !== "PENDING") throw new ApiError(409, "EXECUTION_APPROVAL_NOT_PENDING");
        // The digest binds the assertion to this tenant and approval; one made for another
        // approval doesn't fit.
        const digest = approvalReauthorizationIntent(requestIntentDigest, tenantId, id);
        const desktop = plane
          .service(originAssertions)
          .consume({ ...caller, tenantId, workspaceId }, assertion, digest);
        // Another desktop of the same member won't do: it has to be the one that the execution
        // belongs to.
        if (desktop.logicalRuntimeId !== record.runtimeId)
          throw new ApiError(403, "EXECUTION_RUNTIME_MISMATCH");
      },
      denyExecutionV1: (caller, tenantId, id, { reason }) =>
        decide(caller, tenantId, id, { status: "DENIED", reason }),
      returnExecutionForRevisionV1: (caller, tenantId, id, { reason }) =>
        decide(caller, tenantId, id, { status: "REVISION_REQUESTED", reason }),

      getExecutionHumanRequestV1: (caller, tenantId, id) =>
        answerable(caller, tenantId, requireHumanRequest(plane, id)),

      // Executions come in their order of position, with the requests of each kept together; those
      // that the caller can't see are left out.
      listWorkItemExecutionHumanRequestsV1: (caller, tenantId, workItemId) =>
        selectExecutions(
          plane,
          fragment`work_item_id = ${workItemId} AND ${visibleInTenant(plane, caller, tenantId)} ORDER BY position`,
        )
          .flatMap(({ record }) => listHumanRequests(plane, record.id))
          .map((request) => answerable(caller, tenantId, request)),

      // In one transaction: a file that the caller can't read leaves neither inputs nor an answer
      // behind.
      resolveExecutionHumanRequestV1: (caller, tenantId, id, { response, userText, fileIds = [] }) =>
        plane.transaction(() => {
          const execution = requirePending(plane, caller, tenantId, id);
          const { record } = execution;
          const readFile = (fileId: string) =>
            requireReadableFile(plane, actAs(plane, { ...caller, workspaceId: record.workspaceId }), fileId);
          // Files uploaded to the request come first, then those chosen by id, and all are inputs
          // before the answer is given.
          for (const file of [
            ...listFiles(plane, record, { type: REPLY_OWNER, id }),
            ...fileIds.map(readFile),
          ])
            addInput(plane, record.id, file);
          answer(plane, execution, { response, userText });
        }),

      getExecutionHumanRequestDraftV1: (caller, tenantId, id) => {
        // No pending check: the draft can still be read after the answer, though no longer saved.
        requireOwn(plane, caller, tenantId, requireHumanRequest(plane, id).attemptId);
        return draftOf(plane, id);
      },

      saveExecutionHumanRequestDraftV1: (caller, tenantId, id, draft) => {
        requirePending(plane, caller, tenantId, id);
        return saveDraft(plane, id, draft);
      },

      listHumanReplyFilesV1: (caller, tenantId, _workspaceId, id) => {
        requireVisible(plane, caller, tenantId, requireHumanRequest(plane, id).attemptId);
        return listFiles(plane, caller, { type: REPLY_OWNER, id });
      },

      authorizeHumanReplyFileUploadV1: (caller, tenantId, workspaceId, id, request) => {
        // A workspace other than the execution's gets the answer for an unknown execution.
        if (requirePending(plane, caller, tenantId, id).record.workspaceId !== workspaceId)
          throw executionNotFound();
        return authorizeUpload(plane, caller, { type: REPLY_OWNER, id }, request);
      },
    };
  },
});
