import type { ErrorTable } from "../../data/errorMessage.ts";

export const autoApprovalErrors: ErrorTable = {
  AUTO_APPROVAL_SCAN_RUNNING: "autoApproval.error.running",
  AUTO_APPROVAL_SESSION_REQUIRED: "autoApproval.unavailableSession",
  AUTO_APPROVAL_DISABLED: "autoApproval.error.disabled",
  AUTO_APPROVAL_AGENT_NOT_BOUND: "autoApproval.unavailableAgentNotBound",
  AUTO_APPROVAL_AGENT_UNAVAILABLE: "autoApproval.unavailableAgent",
  OSTREL_KELT_PLATFORM_UNREACHABLE: "externalTodos.error.unreachable",
  MODEL_REQUIRED: "externalTodos.needsModel",
  fallback: "autoApproval.error.failed",
};
