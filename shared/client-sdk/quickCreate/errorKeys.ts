/*
 * Turns a failure of quick creation into the key of the message to show. The failure's code is
 * looked up in a table first; what the table doesn't know goes on to the rule for execution
 * origins, then to the check for a lost connection, and ends at a general message, so there is a
 * key for whatever was thrown.
 */
import type { MessageKey } from "@corvane/localization";
import { isNetworkConnectionFailure } from "../controlPlane/failure.ts";
import { failureCode } from "../errors/failures.ts";
import { executionOriginErrorKey } from "../workItems/errorKeys.ts";

/**
 * Several codes may share a message: WORK_VERSION_CONFLICT and WORK_DEVELOPMENT_INPUT_INVALID both
 * give "work.preparation.changed". `Partial` makes the lookup of an unlisted code possibly
 * undefined, which the fallbacks below rely on.
 */
const KEYS: Readonly<Partial<Record<string, MessageKey>>> = {
  AGENT_NOT_FOUND: "work.errors.assigneeUnavailable",
  DESKTOP_AUTH_REQUIRED: "desktop.shell.sessionExpired",
  DESKTOP_QUICK_CREATE_ASSIGNEE_INVALID: "work.errors.assigneeUnavailable",
  IDEMPOTENCY_KEY_CONFLICT: "quickActions.alreadyCreated",
  QUICK_CREATE_REQUIREMENT_REQUIRED: "quickActions.requirementRequired",
  QUICK_CREATE_TEXT_TOO_LONG: "quickActions.textTooLong",
  RUNTIME_IDENTITY_APPLICATION_KEY_INVALID: "work.execution.identity.damaged",
  RUNTIME_IDENTITY_INSTALLATION_STATE_INVALID: "work.execution.identity.damaged",
  RUNTIME_IDENTITY_LOCAL_STORAGE_INVALID: "work.execution.identity.damaged",
  RUNTIME_IDENTITY_NETWORK_FAILED: "common.error.networkConnection",
  RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES: "work.execution.identity.busy",
  RUNTIME_REGISTRATION_CREDENTIAL_INVALID: "work.execution.identity.damaged",
  RUNTIME_REGISTRATION_DRAIN_REQUIRED: "work.execution.identity.damaged",
  RUNTIME_REGISTRATION_READINESS_INVALID: "work.execution.identity.damaged",
  RUNTIME_REGISTRATION_SCOPE_MISMATCH: "work.execution.identity.damaged",
  RUNTIME_REGISTRATION_TAKEN_OVER: "work.execution.identity.copied",
  RUNTIME_REGISTRATION_STATE_INVALID: "work.execution.identity.damaged",
  WORKSPACE_ROLE_DENIED: "work.notice.forbidden",
  WORK_ACCEPTANCE_LIMIT_EXCEEDED: "work.notice.acceptanceLimitExceeded",
  WORK_ASSIGNEE_UNAVAILABLE: "work.errors.assigneeUnavailable",
  WORK_CLOUD_SANDBOX_UNAVAILABLE: "work.errors.sandboxUnavailable",
  WORK_DEVELOPMENT_INPUT_INVALID: "work.preparation.changed",
  WORK_EXECUTION_INTENT_CONFLICT: "work.preparation.changed",
  WORK_ITEM_DATE_RANGE_INVALID: "work.notice.dateRangeInvalid",
  WORK_VERSION_CONFLICT: "work.preparation.changed",
  WORK_PROJECT_ACCESS_DENIED: "quickActions.privateProjectDenied",
  WORK_PROJECT_ARCHIVED: "quickActions.projectUnavailable",
  WORK_PROJECT_NOT_FOUND: "quickActions.projectUnavailable",
};

/**
 * The order matters, since an entry in the table wins over both later checks. A failure without a
 * code matches no entry and falls through to them.
 */
export const quickCreateErrorKey = (failure: unknown): MessageKey =>
  KEYS[failureCode(failure) ?? ""] ??
  executionOriginErrorKey(failure) ??
  (isNetworkConnectionFailure(failure) ? "common.error.networkConnection" : "work.notice.operationFailed");
