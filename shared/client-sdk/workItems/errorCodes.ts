import { failureChain, failureCode, failureField, failureText } from "../errors/failures.ts";
import { isString } from "../validation/values.ts";

/** Reduces failures to the codes that pages have texts for. */

const MAX_DEPTH = 3;
const UNAVAILABLE = /\b(?:WORK_AUTHORIZATION_DENIED|WORK_ITEM_NOT_FOUND|WORK_ITEM_UNAVAILABLE)\b/;

export function isWorkItemUnavailable(failure: unknown, depth = 0): boolean {
  if (depth > MAX_DEPTH || failure === undefined) return false;
  const status = failureField(failure, "status");
  if (status === 403 || status === 404) return true;
  const text = failure instanceof Error ? failure.message : failure;
  if (isString(text) && UNAVAILABLE.test(text)) return true;
  return ["code", "message", "cause", "error"].some((key) =>
    isWorkItemUnavailable(failureField(failure, key), depth + 1),
  );
}

const STATUS_CODES = new Map<unknown, string>([
  [401, "DESKTOP_AUTH_REQUIRED"],
  [403, "WORK_AUTHORIZATION_DENIED"],
  [409, "WORK_VERSION_CONFLICT"],
]);

const statusCode = (failure: unknown) => STATUS_CODES.get(failureField(failure, "status"));
const listed = (codes: ReadonlySet<string>, failure: unknown) =>
  codes.has(failureText(failure)) ? failureText(failure) : undefined;

const COMMON_CODES = [
  ...STATUS_CODES.values(),
  "DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED",
  "WORK_ITEM_NOT_FOUND",
  "WORK_PROJECT_ARCHIVED",
];
const DELETE_CODES = new Set([...COMMON_CODES, "WORK_ACTIVE_EXECUTION"]);
const DECISION_CODES = new Set([
  ...COMMON_CODES,
  "WORK_HUMAN_DECISION_NOT_PENDING",
  "WORK_ORCHESTRATION_ATTACHMENT_REQUIRED",
]);

/** A listed code anywhere in the chain goes before any status. */
export function workItemDeleteErrorCode(failure: unknown): string {
  const chain = failureChain(failure, MAX_DEPTH + 1);
  const codes = [...chain.map((each) => listed(DELETE_CODES, each)), ...chain.toReversed().map(statusCode)];
  return codes.find(isString) ?? "WORK_ITEM_DELETE_FAILED";
}

export const workItemHumanDecisionErrorCode = (failure: unknown): string =>
  failureChain(failure, MAX_DEPTH + 1)
    .map((each) => listed(DECISION_CODES, each) ?? statusCode(each))
    .find(isString) ?? "WORK_HUMAN_DECISION_FAILED";

export function privacySettingErrorCode(failure: unknown): string {
  const code = failureCode(failure);
  return code === undefined || code.startsWith("CONTROL_PLANE_")
    ? (statusCode(failure) ?? "DESENSITIZATION_SETTING_FAILED")
    : code;
}

const RETRY_CODES = new Set([
  "DESKTOP_AUTH_REQUIRED",
  "DESKTOP_HOST_SUPERVISOR_NOT_READY",
  "DESKTOP_RUNTIME_IDENTITY_NOT_READY",
  "DESKTOP_WORK_EXECUTION_REASON_INVALID",
  "DESKTOP_WORK_EXECUTION_RETRY_SCOPE_INVALID",
  "DESKTOP_WORK_EXECUTION_SCOPE_DENIED",
  "EXECUTION_NOT_FOUND",
  "EXECUTION_ORIGIN_ASSERTION_REQUIRED",
  "EXECUTION_RESULTS_REVIEW_REQUIRED",
  "EXECUTION_STATE_CONFLICT",
  "WORK_ACTIVE_EXECUTION",
  "WORK_CLOUD_SANDBOX_UNAVAILABLE",
  "WORK_EXECUTION_LOCATION_INVALID",
  "WORK_PROJECT_ARCHIVED",
  // Why the agent takes no work, or not from this member.
  "AGENT_BUDGET_EXCEEDED",
  "GOVERNANCE_ACTION_DENIED",
  "GOVERNANCE_APPROVAL_REQUIRED",
  "GOVERNANCE_WORKSPACE_FROZEN",
  "SQUAD_ARCHIVED",
  "WORKER_ARCHIVED",
  "WORKER_NOT_FOUND",
]);

export function executionRetryErrorCode(failure: unknown): string {
  const visited = new Set<unknown>();
  const walk = (value: unknown): string | undefined => {
    if (isString(value)) return RETRY_CODES.has(value) ? value : undefined;
    if (visited.has(value)) return undefined;
    visited.add(value);
    const member = (key: string) => walk(failureField(value, key));
    const status = failureField(value, "status");
    const byStatus =
      status === 401 ? "IDENTITY_TOKEN_INVALID" : status === 403 ? "EXECUTION_RETRY_FORBIDDEN" : undefined;
    return member("code") ?? member("cause") ?? member("message") ?? byStatus;
  };
  return walk(failure) ?? "EXECUTION_RETRY_FAILED";
}
