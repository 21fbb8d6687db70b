/*
 * Translation keys for known error codes, with one general fallback.
 */
import type { ErrorTable } from "../../data/errorMessage.ts";

export const unifiedTodoErrors: ErrorTable = {
  AUTO_APPROVAL_AGENT_UNAVAILABLE: "autoApproval.unavailableAgent",
  fallback: "settings.unifiedTodos.noticeFailed",
};
