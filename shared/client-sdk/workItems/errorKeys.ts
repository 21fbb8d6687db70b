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
  WORK_ASSIGNEE_UNAVAILABLE: "work.errors.assigneeUnavailable",
  WORK_CLOUD_SANDBOX_UNAVAILABLE: "work.errors.sandboxUnavailable",
  WORK_DELEGATION_STATE_CONFLICT: "work.errors.delegationConflict",
  WORK_DEPENDENCY_CYCLE: "work.errors.dependencyCycle",
  WORK_HIERARCHY_CYCLE: "work.errors.hierarchyCycle",
  WORK_PROJECT_ARCHIVED: "work.errors.projectArchived",
});

export const workCollaborationErrorKey = (failure: unknown): MessageKey | undefined =>
  failureChain(failure, 4)
    .map((each) =>
      COLLABORATION_KEYS.get(failureText(each).replace(/^DESKTOP_WORK_COLLABORATION_FAILED:/, "")),
    )
    .find((key) => key !== undefined);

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
