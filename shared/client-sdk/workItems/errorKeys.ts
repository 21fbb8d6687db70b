import type { MessageKey } from "@corvane/localization";
import { failureChain, failureText } from "../errors/failures.ts";
import { workItemDeleteErrorCode, workItemHumanDecisionErrorCode } from "./errorCodes.ts";

const table = (keys: Readonly<Record<string, MessageKey>>) => new Map(Object.entries(keys));

const COLLABORATION_KEYS = table({
  COLLAB_COMMENT_NOT_FOUND: "work.errors.commentNotFound",
  COLLAB_COMMENT_VERSION_CONFLICT: "work.errors.commentConflict",
  COLLAB_COMMENT_FORBIDDEN: "work.errors.commentForbidden",
  DESKTOP_WORK_COLLABORATION_BLOCKS_INVALID: "work.errors.commentInvalid",
  FILE_ATTACHMENT_IN_USE_CONFLICT: "work.attachments.inUse",
  WORKSPACE_ROLE_DENIED: "work.notice.forbidden",
  WORK_ANSWER_PENDING: "work.errors.answerPending",
  WORK_APPROVER_ASKED_ALREADY: "work.errors.approverAsked",
  WORK_ASSIGNEE_UNAVAILABLE: "work.errors.assigneeUnavailable",
  WORK_CLOUD_SANDBOX_UNAVAILABLE: "work.errors.sandboxUnavailable",
  WORK_DELEGATION_STATE_CONFLICT: "work.errors.delegationConflict",
  WORK_DEPENDENCY_CYCLE: "work.errors.dependencyCycle",
  WORK_HIERARCHY_CYCLE: "work.errors.hierarchyCycle",
  WORK_HUMAN_DECISION_PENDING: "work.errors.decisionPending",
  WORK_PROJECT_ARCHIVED: "work.errors.projectArchived",
});

const keyInChain =
  (keys: ReadonlyMap<string, MessageKey>) =>
  (failure: unknown): MessageKey | undefined =>
    failureChain(failure, 4)
      .map((each) => keys.get(failureText(each).replace(/^DESKTOP_WORK_COLLABORATION_FAILED:/, "")))
      .find((key) => key !== undefined);

export const workCollaborationErrorKey = keyInChain(COLLABORATION_KEYS);

const COMMAND_KEYS = table({
  DESKTOP_AUTH_REQUIRED: "desktop.shell.sessionExpired",
  DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED: "work.notice.forbidden",
  WORK_ACTIVE_EXECUTION: "work.notice.activeExecution",
  WORK_AUTHORIZATION_DENIED: "work.notice.forbidden",
  WORK_HUMAN_DECISION_NOT_PENDING: "work.errors.decisionNotPending",
  WORK_ITEM_NOT_FOUND: "work.errors.notFound",
  WORK_ORCHESTRATION_ATTACHMENT_REQUIRED: "work.errors.attachmentRequired",
  WORK_PROJECT_ARCHIVED: "work.errors.projectArchived",
  WORK_VERSION_CONFLICT: "work.notice.versionConflict",
});

export const workItemDeleteErrorKey = (failure: unknown): MessageKey =>
  COMMAND_KEYS.get(workItemDeleteErrorCode(failure)) ?? "work.errors.deleteFailed";

export const workItemHumanDecisionErrorKey = (failure: unknown): MessageKey =>
  COMMAND_KEYS.get(workItemHumanDecisionErrorCode(failure)) ?? "work.notice.operationFailed";

const ORIGIN_KEYS = table({
  DESKTOP_HOST_STOPPED: "work.errors.runtimeStopped",
  DESKTOP_HOST_SUPERVISOR_NOT_READY: "work.errors.runtimeNotReady",
  DESKTOP_ORIGIN_INTENT_MISMATCH: "work.collaboration.notice.originVerificationFailed",
  DESKTOP_ORIGIN_RUNTIME_INVALID: "work.errors.runtimeNotReady",
  DESKTOP_ORIGIN_RUNTIME_NOT_READY: "work.errors.runtimeNotReady",
  DESKTOP_RUNTIME_IDENTITY_NOT_READY: "work.errors.runtimeNotReady",
  EXECUTION_ORIGIN_ASSERTION_EXPIRED: "work.collaboration.notice.originVerificationFailed",
  EXECUTION_ORIGIN_ASSERTION_INVALID: "work.collaboration.notice.originVerificationFailed",
  EXECUTION_ORIGIN_ASSERTION_REPLAYED: "work.collaboration.notice.originAlreadyProcessed",
  EXECUTION_ORIGIN_ASSERTION_REQUIRED: "work.errors.runtimeNotReady",
  WORK_EXECUTION_ORIGIN_REQUIRED: "work.errors.runtimeNotReady",
});

/** For an action that this computer could not sign, or whose signature was refused. */
export const executionOriginErrorKey = keyInChain(ORIGIN_KEYS);
