/*
 * Maps error codes to translation keys, in one table for editing and trying rules and one for
 * decisions. The decision table builds on the drawer's table for to-dos and is extended in turn
 * where questions are answered. Order matters in it: an entry after the spread replaces the same
 * code from the base, including the fallback.
 */
import type { ErrorTable } from "../../data/errorMessage.ts";
import { todoErrors } from "../drawer/useDecision.ts";

/**
 * The rule dialog uses this table for saving, for the trial and for form fields that couldn't be
 * read.
 */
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

/** Why a decision was not carried out. */
export const decisionErrors: ErrorTable = {
  ...todoErrors,
  AUTO_APPROVAL_ACTION_DENIED: "autoApproval.error.actionDenied",
  AUTO_APPROVAL_AGENT_UNAVAILABLE: "autoApproval.unavailableAgent",
  AUTO_APPROVAL_CHOICE_REQUIRED: "autoApproval.error.choice",
  AUTO_APPROVAL_DISABLED: "autoApproval.error.disabled",
  AUTO_APPROVAL_INTERRUPTED: "autoApproval.error.interrupted",
  AUTO_APPROVAL_SESSION_REQUIRED: "autoApproval.unavailableSession",
  OSTREL_KELT_FORM_CHANGED: "autoApproval.error.formChanged",
  OSTREL_KELT_NODE_CONFIRMATION_REQUIRED: "autoApproval.error.confirmation",
  OSTREL_KELT_OPERATION_RESULT_UNKNOWN: "autoApproval.error.unknown",
  OSTREL_KELT_OPINION_REQUIRED: "autoApproval.error.opinion",
  OSTREL_KELT_RECIPIENT_REQUIRED: "autoApproval.error.choice",
  MODEL_REQUIRED: "externalTodos.needsModel",
  fallback: "autoApproval.error.undecided",
};
