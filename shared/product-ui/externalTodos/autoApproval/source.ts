import type { autoApprovalRequests } from "../../../../src/shared/externalTodos/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";

/** A member's automatic approval. */
export type AutoApprovalSource = Pick<
  InWorkspace<typeof autoApprovalRequests>,
  | "getAutoApprovals"
  | "getAutoApprovalActivity"
  | "getAutoApprovalWorkflows"
  | "answerAutoApprovalQuestion"
  | "trialAutoApproval"
  | "updateAutoApproval"
  | "scanAutoApproval"
>;

export const AUTO_APPROVAL_KEY = "autoApproval";
