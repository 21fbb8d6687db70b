import type { MessageKey } from "@corvane/localization";
import { failureField, failureText } from "../errors/failures.ts";
import { isString, ownValue } from "../validation/values.ts";

type Keys = Readonly<Record<string, MessageKey>>;

const CREATE_KEYS: Keys = {
  DESKTOP_PROJECTS_WORKSPACE_SCOPE_DENIED: "projects.detail.accessDenied",
  WORK_PROJECT_ACCESS_DENIED: "projects.detail.accessDenied",
  WORK_PROJECT_NAME_CONFLICT: "projects.validation.nameConflict",
};

const WRITE_KEYS: Keys = {
  ...CREATE_KEYS,
  DESKTOP_AUTH_REQUIRED: "desktop.shell.sessionExpired",
  DESKTOP_PROJECT_RESOURCE_REFERENCE_INVALID: "projects.errors.referenceInvalid",
  DESKTOP_PROJECT_TEXT_INVALID: "projects.errors.textInvalid",
  WORK_PROJECT_ACTIVE_EXECUTION: "projects.errors.activeExecution",
  WORK_PROJECT_ARCHIVED: "projects.errors.archived",
  WORK_PROJECT_NOT_EMPTY: "projects.errors.notEmpty",
  WORK_PROJECT_NOT_FOUND: "projects.errors.notFound",
  WORK_PROJECT_RESOURCE_LIMIT_EXCEEDED: "api.problem.WORK_PROJECT_RESOURCE_LIMIT_EXCEEDED",
  WORK_PROJECT_VERSION_CONFLICT: "projects.errors.versionConflict",
};

const errorKey =
  (keys: Keys, fallback: MessageKey) =>
  (failure: unknown): MessageKey => {
    const code = isString(failure) ? "" : failureText(failure);
    const key = ownValue(keys, code);
    return key ?? (failureField(failure, "status") === 403 ? "projects.detail.accessDenied" : fallback);
  };

export const projectCreateErrorKey = errorKey(CREATE_KEYS, "projects.createFailed");
export const projectUpdateErrorKey = errorKey(WRITE_KEYS, "projects.detail.saveFailed");
export const projectDeleteErrorKey = errorKey(WRITE_KEYS, "projects.detail.deleteFailed");
