/*
 * Narrows the workspace's requests to those that automatic approval needs, so that its components
 * depend on this type and not on the whole contract.
 */
import type {
  autoApprovalRequests,
  externalTodoRequests,
} from "../../../../src/shared/externalTodos/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";

/** A member's automatic approval. */
export type AutoApprovalSource = Pick<
  InWorkspace<typeof autoApprovalRequests>,
  | "getAutoApprovals"
  | "getAutoApprovalActivity"
  | "getAutoApprovalWorkflows"
  | "getAutoApprovalWorkflowFields"
  | "getAutoApprovalWorkflowNodes"
  | "answerAutoApprovalQuestion"
  | "trialAutoApproval"
  | "updateAutoApproval"
  | "scanAutoApproval"
> &
  /** To try rules out on. */
  Pick<InWorkspace<typeof externalTodoRequests>, "listExternalTodos">;

/**
 * First part of the query keys for automatic approval, and what answering a question invalidates.
 */
export const AUTO_APPROVAL_KEY = "autoApproval";
